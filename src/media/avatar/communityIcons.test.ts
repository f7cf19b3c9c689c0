import { expect, test } from 'vitest';
import type { Frame } from '../../gateway/contracts';
import { createFakeClock } from '../../platform/doubles/clock';
import { createCommunityIconSync } from './communityIcons';

test('each community’s picture gets the address that is meant for it', async () => {
  const clock = createFakeClock();
  const sent: Frame[] = [];
  const send = (frame: Frame) => sent.push(frame) > 0;
  const { api, handle } = createCommunityIconSync({ clock, sender: () => send, awaitLive: async () => true });
  const picture = new Blob(['icon'], { type: 'image/webp' });
  const [one, two] = [api.requestCommunityIcon('one', picture), api.requestCommunityIcon('two', picture)];
  await clock.advance(0);
  expect(sent[0]).toEqual({
    type: 'community-icon-upload-request',
    communityId: 'one',
    size: 4,
    mime: 'image/webp',
  });
  handle({ type: 'community-icon-upload-grant', communityId: 'two', url: 'there', headers: { A: '1' } });
  expect(await two).toEqual({ url: 'there', headers: { A: '1' } });
  await clock.advance(20_000);
  expect(await one).toBeNull();
});
