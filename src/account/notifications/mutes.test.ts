import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import {
  channelsToMute,
  channelsToUnmute,
  createMutes,
  isMutedIn,
  MUTE_FOREVER,
  parseMutes,
  serializeMutes,
  withMute,
} from './mutes';

const HOUR = 3_600_000;

test('mutes end by themselves, outlive the app, and tell of real changes only', async () => {
  const [secureStore, clock] = [createFakeSecureStore(), createFakeClock()];
  const mutes = createMutes(secureStore, clock);
  mutes.applyAll([{ convoId: 'ann', mutedUntil: MUTE_FOREVER }]);
  const heard = vi.fn();
  mutes.subscribe(heard);
  mutes.applyAll([
    { convoId: 'ann', mutedUntil: MUTE_FOREVER },
    { convoId: 'ben', mutedUntil: 5 },
  ]);
  expect(heard).not.toHaveBeenCalled();
  mutes.applyOne('ben', clock.now() + HOUR);
  expect(['ann', 'ben', 'cleo'].map(mutes.isMuted)).toEqual([true, true, false]);
  await vi.waitFor(async () => expect((await mutes.stored()).size).toBe(2));
  await clock.advance(HOUR);
  expect(mutes.isMuted('ben')).toBe(false);
  expect([...(await createMutes(secureStore, clock).load()).keys()]).toEqual(['ann']);
});

test('muting a community leaves longer mutes of its channels', () => {
  const until = new Map([
    ['day', 24 * HOUR],
    ['over', 5],
  ]);
  const reader = (id: string) => until.get(id) ?? 0;
  expect(channelsToMute(['day', 'over', 'none'], reader, HOUR)).toEqual(['over', 'none']);
  expect(channelsToUnmute(['day', 'over', 'none'], reader, 10)).toEqual(['day']);
});

test('stored mutes that have ended or are invalid are ignored', () => {
  const mutes = parseMutes(`{"a":5,"b":20,"":20,"c":"20","d":null,"__proto__":30,"e":${MUTE_FOREVER}}`, 10);
  expect([...mutes.keys()]).toEqual(['b', '__proto__', 'e']);
  expect(['b', 'e', 'toString'].map((key) => isMutedIn(mutes, key, 20))).toEqual([false, true, false]);
  expect(parseMutes(serializeMutes(mutes, 25), 25)).toEqual(withMute(mutes, 'b', 25, 25));
  expect(['[1]', 'null', 'x', null].map((text) => parseMutes(text).size)).toEqual([0, 0, 0, 0]);
});
