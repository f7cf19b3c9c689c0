// The phone of this window. The sign-in form needs the session alone, so that its code and that of all other screens
// comes later, or at once where somebody was signed in when the app was last open.
import { deviceSession } from '../account/session/deviceSession';
import { systemClock } from '../platform/clock';
import { plainStore } from '../platform/plainStore';
import { soleWindow } from '../platform/soleWindow';
import { lateCode } from '../state/lateCode';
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
    void secretCopy.resume();
  });
  return phone;
});

export const lateScreens = lateCode(() => import('./lateScreens'));

const SIGNED_IN = 'rozerivu.signedIn';

/** Brings the code for whoever is signed in, while the stored session is still being read. */
export function expectPhone(): void {
  if (plainStore.get(SIGNED_IN)) {
    void thisPhone.load();
    void lateScreens.load();
  }
  deviceSession.subscribe(() => {
    const { phase } = deviceSession.get();
    if (phase === 'signed-in') plainStore.set(SIGNED_IN, '1');
    if (phase === 'signed-out') plainStore.delete(SIGNED_IN);
  });
}

/** How long the first draw waits at most. */
const UNDRAWN_MS = 400;

/** Resolves when it is known what to show, as a rule: a spinner before that would only delay it. */
export const firstDraw = (): Promise<void> =>
  new Promise((resolve) => {
    systemClock.setTimer(UNDRAWN_MS, resolve);
    deviceSession.subscribe(resolve);
    soleWindow.subscribe(() => soleWindow.get() === 'elsewhere' && resolve());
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
