import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { type DraftKey, DraftStore, textDraft } from '../../state/stores/drafts';
import { preparedImage } from '../doubles/prepared';
import { RunningSends } from './runningSends';
import { createSending } from './sending';

const KEY: DraftKey = 'me|dm:ann';
const NOTES = 'rozerivu.unfinishedSends.v1';
const cutOff = { id: 'a', key: KEY, text: 'Look', picked: [], retention: null, items: [] };

/** The app has ended while a message was being sent, and starts again. */
async function start() {
  const [clock, media, secureStore] = [createFakeClock(), createMemoryFolder(), createFakeSecureStore()];
  await secureStore.set(NOTES, JSON.stringify([cutOff]));
  const drafts = new DraftStore(clock);
  const hosts = { clock, secureStore, drafts, running: new RunningSends(), media: () => media };
  const sending = createSending(hosts as unknown as Parameters<typeof createSending>[0]);
  return { sending, secureStore, drafts, returned: () => drafts.peekDraft(KEY)?.text };
}

test('messages that were cut off when the app ended come back, unless their account has signed out meanwhile', async () => {
  for (const leave of ['setAside', 'forget'] as const) {
    const { sending, returned } = await start();
    const restored = sending.restore();
    void sending[leave]();
    await restored;
    expect(returned()).toBeUndefined();

    await sending.restore();
    expect(returned()).toBe(leave === 'forget' ? undefined : 'Look');
  }
});

test('what is attached before they come back is kept as well', async () => {
  const { sending, secureStore, drafts, returned } = await start();
  const restored = sending.restore();
  drafts.stashDraft(KEY, { ...textDraft({ text: '', picked: [] }), tray: [preparedImage('new')] });
  await restored;
  await sending.noted();
  expect([returned(), drafts.peekDraft(KEY)?.tray.length]).toEqual(['Look', 1]);
  expect(await secureStore.get(NOTES)).toContain('"id":"new"');
});

test('they come back even while the phone is busy, or the text of a draft could be sent without its pictures', async () => {
  vi.stubGlobal('requestIdleCallback', () => 0);
  const { sending, returned } = await start();
  void sending.restore();
  await vi.waitFor(() => expect(returned()).toBe('Look'));
  vi.unstubAllGlobals();
});
