// Kept apart from the media keys, so that showing a notice does not load their cryptography.
import { browserDevice } from '../../platform/device';

export type MediaKeyNotice =
  | { readonly kind: 'conflict' }
  | { readonly kind: 'added'; readonly label?: string; readonly platform?: string };

const PLATFORM_WORDS: ReadonlyMap<string | undefined, string> = new Map([
  ['android', 'Android'],
  ['desktop', 'desktop app'],
]);

export function mediaKeyNoticeText(notice: MediaKeyNotice): string {
  if (notice.kind === 'conflict') {
    return "Pictures sent from now on can't be opened on this sign-in. Sign out and back in to fix it — and if you didn't just sign in somewhere else, change your password.";
  }
  const platform = PLATFORM_WORDS.get(notice.platform) ?? 'device';
  const label = notice.label?.trim();
  const named = label && (browserDevice(label) ? label : `${label} (${platform})`);
  return `${named || `A new ${platform}`} just signed in to your account and can now open your pictures. Not you? Sign it out in You › Account & security › Signed-in devices.`;
}
