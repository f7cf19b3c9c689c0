// The `Phone` of this window. The sign-in form needs the session alone, so the code of the phone and of all other
// screens is loaded later, or at once if somebody was signed in when the app was last open.
import { deviceSession } from '../account/session/deviceSession';
import { pause, systemClock } from '../platform/clock';
import { openAhead } from '../platform/network/socket';
import { callInPage } from '../platform/notifications/callInPage';
import { soleWindow } from '../platform/startup/soleWindow';
import { plainStore } from '../platform/storage/plainStore';
import { secureStoreLasts } from '../platform/storage/secureStore';
import { lazyCode } from '../state/lazyCode';
import type { Store } from '../state/store';
import { subscribeToAll } from '../state/subscribeToAll';
import { entered } from './firstSteps';

let stopPhone = () => {};
let stopSession = () => {};

export const thisPhone = lazyCode(async () => {
  const [{ createPhone }, { secretCopy }] = await Promise.all([
    import('../phone/phone'),
    import('../state/secretCopy'),
  ]);
  const phone = createPhone(deviceSession);
  // Another window may still be writing data that this one is going to read.
  void entered.then(() => {
    if (soleWindow.get() === 'elsewhere') return;
    stopPhone = phone.start();
    const { call } = phone.calls;
    call.subscribe(() => {
      const isOn = call.get().phase !== 'idle';
      soleWindow.stay(isOn);
      callInPage.set(isOn);
    });
    void secretCopy.resume();
  });
  return phone;
});
deviceSession.keepingsComeWith(thisPhone.load);

export const lazyScreens = lazyCode(() => import('./lazyScreens'));

/** The server of the person who was signed in when the app was last open. */
const LAST_SERVER = 'rozerivu.lastServer';

/** If somebody was signed in, loads the app's code and opens the connection while the stored session is being read. */
export function expectPhone(): void {
  const lastServer = plainStore.get(LAST_SERVER);
  if (lastServer) {
    openAhead(lastServer);
    void thisPhone.load();
    void lazyScreens.load();
  }
  deviceSession.subscribe(() => {
    const { phase, serverUrl } = deviceSession.get();
    if (phase === 'signed-in') plainStore.set(LAST_SERVER, serverUrl);
    if (phase === 'signed-out') plainStore.delete(LAST_SERVER);
  });
}

/** How long the first drawing waits for the list of conversations, which saves drawing everything twice. */
const FIRST_ANSWERS_MS = 150;

/** Resolves when the first screen can be drawn whole. Until then the page says that the app is starting. */
export async function firstDraw(): Promise<void> {
  await become([soleWindow, deviceSession], () => isElsewhere() || deviceSession.get().phase !== 'checking');
  if (isElsewhere() || deviceSession.get().phase === 'signed-out') return;
  await Promise.all([thisPhone.load(), lazyScreens.load()]);
  const { code: phone } = thisPhone.get();
  if (!phone) return;
  await Promise.race([
    become([phone.gateway], () => phone.gateway.conversations.list !== null),
    pause(systemClock, FIRST_ANSWERS_MS),
  ]);
}

const isElsewhere = () => ['elsewhere', 'kept-out'].includes(soleWindow.get());

/** Resolves once `isSo` returns true; it is checked again after each change of a source. */
const become = (sources: readonly Pick<Store<unknown>, 'subscribe'>[], isSo: () => boolean): Promise<void> =>
  new Promise((resolve) => {
    const look = () => {
      if (!isSo()) return;
      leave();
      resolve();
    };
    const leave = subscribeToAll(...sources)(look);
    look();
  });

/** Reads the stored session as soon as no other window works with it. */
export async function takeOver(): Promise<void> {
  await entered;
  // Where nothing secret outlives the page, each start signs the person out.
  stopSession = deviceSession.start(secureStoreLasts && plainStore.get(LAST_SERVER) !== null);
}

/** Makes way for the next window. To be called after the screens have closed, which is when they store their drafts. */
export async function handOver(): Promise<void> {
  stopSession();
  stopPhone();
  await thisPhone.get().code?.carryDrafts();
  await soleWindow.leave();
}
