// The phone of this window. Its code comes after the sign-in form, which needs the session alone.
import { carryDrafts } from '../account/session/carriedDrafts';
import { deviceSession } from '../account/session/deviceSession';
import { soleWindow } from '../platform/soleWindow';
import { lateCode } from '../state/lateCode';

let stop = () => {};

export const thisPhone = lateCode(async () => {
  const { createPhone } = await import('../phone/phone');
  const phone = createPhone(deviceSession);
  if (soleWindow.get() !== 'elsewhere') stop = phone.start();
  return phone;
});

/** Leaves everything to the next window. To be called when the screens have gone, which put away their drafts. */
export async function handOver(): Promise<void> {
  stop();
  await carryDrafts();
  await soleWindow.leave();
}
