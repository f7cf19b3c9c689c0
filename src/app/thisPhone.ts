// The phone of this window. The sign-in form needs the session alone, so that its code and that of all other screens
// comes later, or at once where somebody was signed in when the app was last open.
import { deviceSession } from '../account/session/deviceSession';
import { systemClock } from '../platform/clock';
import { plainStore } from '../platform/plainStore';
import { openAhead } from '../platform/socket';
import { soleWindow } from '../platform/soleWindow';
import { lateCode } from '../state/lateCode';
import type { Store } from '../state/store';
import { subscribeToAll } from '../state/subscribeToAll';
import { entered } from './firstSteps';

let stopPhone = () => {};
let stopSession = () => {};

export const thisPhone = lateCode(async () => {
  const [{ createPhone }, { secretCopy }, { forgetEmojiPickerState }] = await Promise.all([
    import('../phone/phone'),
    import('../state/secretCopy'),
    import('../ui/emoji/picker/emojiStore'),
  ]);
  deviceSession.forgetToo(forgetEmojiPickerState);
  const phone = createPhone(deviceSession);
  // Another window may still be writing what this one is to read.
  void entered.then(() => {
    if (soleWindow.get() === 'elsewhere') return;
    stopPhone = phone.start();
    const { call } = phone.calls;
    call.subscribe(() => soleWindow.stay(call.get().phase !== 'idle'));
    void secretCopy.resume();
  });
  return phone;
});

export const lateScreens = lateCode(() => import('./lateScreens'));

/** The server of whoever was signed in when the app was last open. */
const LAST_SERVER = 'rozerivu.lastServer';

/** Brings the code for whoever is signed in, and the line to their server, while the stored session is being read. */
export function expectPhone(): void {
  const lastServer = plainStore.get(LAST_SERVER);
  if (lastServer) {
    openAhead(lastServer);
    void thisPhone.load();
    void lateScreens.load();
  }
  deviceSession.subscribe(() => {
    const { phase, serverUrl } = deviceSession.get();
    if (phase === 'signed-in') plainStore.set(LAST_SERVER, serverUrl);
    if (phase === 'signed-out') plainStore.delete(LAST_SERVER);
  });
}

/** How long the first drawing waits for the server: it spares drawing all without the conversations first. */
const FIRST_ANSWERS_MS = 150;

/** Resolves when it is known what to show, as a whole. Until then the page itself says that it starts. */
export async function firstDraw(): Promise<void> {
  await become([soleWindow, deviceSession], () => isElsewhere() || deviceSession.get().phase !== 'checking');
  if (isElsewhere() || deviceSession.get().phase === 'signed-out') return;
  await Promise.all([thisPhone.load(), lateScreens.load()]);
  const { code: phone } = thisPhone.get();
  if (!phone) return;
  await Promise.race([
    become([phone.gateway], () => phone.gateway.conversations.list !== null),
    new Promise<void>((resolve) => systemClock.setTimer(FIRST_ANSWERS_MS, resolve)),
  ]);
}

const isElsewhere = () => ['elsewhere', 'kept-out'].includes(soleWindow.get());

/** Resolves as soon as `isSo`, which may change with any of the sources. */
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
  stopSession = deviceSession.start();
}

/** Leaves everything to the next window. To be called when the screens have gone, which put away their drafts. */
export async function handOver(): Promise<void> {
  stopSession();
  stopPhone();
  await thisPhone.get().code?.carryDrafts();
  await soleWindow.leave();
}
