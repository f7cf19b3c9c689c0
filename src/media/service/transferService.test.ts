import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeAppState } from '../../platform/doubles/appState';
import { createFakeClock } from '../../platform/doubles/clock';
import { createStore } from '../../state/store';
import { ServiceOwner } from './serviceOwner';
import { TransferHolds } from './transferHolds';
import { TransferService, type TransferWork, transferBody } from './transferService';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const IDLE: TransferWork = { sending: false, sendingVideo: false, receiving: false };
const SENDING = { ...IDLE, sending: true };
const RECEIVING = { ...IDLE, receiving: true };

function setUp() {
  const clock = createFakeClock();
  const appState = createFakeAppState();
  const work = createStore(IDLE);
  const owner = new ServiceOwner();
  const shown: (string | null)[] = [];
  const host = { refuses: false };
  const service = {
    async show({ body }: { body: string }) {
      if (host.refuses) throw new Error('not now');
      shown.push(body);
    },
    async stop() {
      shown.push(null);
    },
  };
  const transfers = new TransferService({ clock, appState, work, owner, service });
  transfers.start();
  const set = async (next: TransferWork) => {
    work.set(next);
    await clock.advance(0);
  };
  return { clock, appState, owner, shown, host, set, isAlive: transfers.keepAlive.get };
}

test('the notice stands as long as files move, and a while longer', async () => {
  const { clock, owner, shown, set, isAlive } = setUp();
  await set(SENDING);
  await set({ ...SENDING, receiving: true });
  await set(IDLE);
  await clock.advance(9999);
  await set(RECEIVING);
  await set(IDLE);
  await clock.advance(9999);
  expect([shown.at(-1), isAlive()]).toEqual(['Receiving…', true]);
  await clock.advance(1);
  expect(shown).toEqual(['Sending…', 'Sending and receiving…', 'Receiving…', null]);
  expect([isAlive(), owner.get().owner]).toEqual([false, null]);
  expect(transferBody({ ...SENDING, sendingVideo: true })).toBe('Sending video…');
});

test('the service starts only while the app is in front, and is requested again when the person returns', async () => {
  const { appState, shown, host, set, isAlive } = setUp();
  appState.become('background');
  await set(SENDING);
  expect([shown, isAlive()]).toEqual([[], false]);
  host.refuses = true;
  appState.become('active');
  await set({ ...SENDING });
  host.refuses = false;
  await set({ ...SENDING });
  expect([shown, isAlive()]).toEqual([[], false]);
  appState.become('background');
  appState.become('active');
  await set({ ...SENDING });
  expect([shown, isAlive()]).toEqual([['Sending…'], true]);
});

test('a call takes the service over, and transfers go on under it', async () => {
  const { clock, owner, shown, set, isAlive } = setUp();
  await set(SENDING);
  const claim = await owner.claimForCall();
  expect([shown, owner.get().owner, isAlive()]).toEqual([['Sending…', null], 'call', false]);
  owner.setCallServiceUp(claim, true);
  expect(isAlive()).toBe(true);
  await set(IDLE);
  await clock.advance(9999);
  expect(isAlive()).toBe(true);
  await clock.advance(1);
  expect(isAlive()).toBe(false);

  await set(SENDING);
  const next = await owner.claimForCall();
  owner.releaseFromCall(claim);
  expect(owner.get().owner).toBe('call');
  owner.releaseFromCall(next);
  await clock.advance(0);
  expect([shown.at(-1), owner.get().owner]).toEqual(['Sending…', 'transfer']);
});

test('releasing a hold twice counts once', () => {
  const holds = new TransferHolds();
  const [one, two] = [holds.hold('send'), holds.hold('send')];
  one();
  one();
  expect(holds.get()).toEqual({ sending: true, receiving: false });
  two();
  expect(holds.get().sending).toBe(false);
});
