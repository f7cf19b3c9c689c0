// The phone of this window. Its code comes after the sign-in form, which needs the session alone.
import { deviceSession } from '../account/session/deviceSession';
import { soleWindow } from '../platform/soleWindow';
import { lateCode } from '../state/lateCode';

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
  if (soleWindow.get() !== 'elsewhere') {
    stopPhone = phone.start();
    void secretCopy.resume();
  }
  return phone;
});

/** Reads the stored session as soon as no other window works with it. */
export async function takeOver(): Promise<void> {
  await soleWindow.enter();
  stopSession = deviceSession.start();
}

/** Leaves everything to the next window. To be called when the screens have gone, which put away their drafts. */
export async function handOver(): Promise<void> {
  stopSession();
  stopPhone();
  await thisPhone.get().code?.carryDrafts();
  await soleWindow.leave();
}
