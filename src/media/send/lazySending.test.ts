import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { whenIdle } from '../../platform/idle';
import { DraftStore } from '../../state/stores/drafts';
import { createLazySending } from './lazySending';
import { RunningSends } from './runningSends';

function start() {
  const secureStore = createFakeSecureStore();
  const read = vi.spyOn(secureStore, 'get');
  const [clock, media] = [createFakeClock(), createMemoryFolder()];
  const kept = { drafts: new DraftStore(clock), running: new RunningSends(), media: () => media };
  const hosts = { clock, secureStore, client: {}, ...kept };
  const fetch = vi.fn(() => import('./sending'));
  const sending = createLazySending(hosts as unknown as Parameters<typeof createLazySending>[0], fetch);
  return { sending, read, fetch, clock };
}

test('messages that were cut off when the app ended come back, unless their account has signed out meanwhile', async () => {
  for (const leave of ['setAside', 'forget'] as const) {
    const { sending, read } = start();
    sending.restore();
    void sending[leave]();
    await whenIdle();
    await sending.get();
    expect(read).not.toHaveBeenCalled();

    sending.restore();
    await vi.waitFor(() => expect(read).toHaveBeenCalled());
  }
});

test('messages that were cut off come back once the code for sending can be loaded', async () => {
  for (const isAttaching of [false, true]) {
    const { sending, read, fetch, clock } = start();
    fetch.mockRejectedValueOnce(new Error('offline'));
    sending.restore();
    await vi.waitFor(() => expect(clock.pending).toBe(1));
    expect(read).not.toHaveBeenCalled();
    if (isAttaching) await sending.get();
    else await clock.advance(5000);
    await vi.waitFor(() => expect(read).toHaveBeenCalled());
  }
});
