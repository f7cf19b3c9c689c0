import type { CustomStatus } from '../../vocabulary/people/people';
import { later, now, once, repeated } from '../line/sentFrames';
import type { DevicePresence } from './friendSync';

interface OfUser {
  readonly userId: string;
}

export const friendSends = {
  // Never repeated, so that nobody who has declined is asked again. The next list shows whether it arrived.
  'friend-request': once<{ readonly username: string }>(),
  // Accepting a request after all also cancels a removal that still waits.
  'friend-respond': repeated<OfUser & { readonly accept: boolean }>({
    replaces: { types: ['friend-respond', 'friend-remove'], about: 'userId' },
  }),
  'friend-remove': repeated<OfUser>({ outlasts: true }),
  'block-user': repeated<OfUser>({
    outlasts: true,
    replaces: { types: ['friend-respond'], about: 'userId' },
  }),
  // Repeated because the block before it may be repeated.
  'unblock-user': repeated<OfUser>(),
  'report-user': repeated<OfUser & { readonly reason: string }>(),
  'profile-request': later<OfUser & { readonly communityId?: string }>(),
  // Never waits: a name change blocks the next one for a while, so a late one could block a newer choice.
  'profile-update': now<{ readonly displayName: string; readonly discriminator?: string }>({
    signedIn: true,
  }),
  'set-bio': repeated<{ readonly bio: string }>(),
  'set-avatar-accent': repeated<{ readonly accent: string }>(),
  'set-custom-status': repeated<{ readonly status: CustomStatus | null }>(),
  'set-scheduling-zone': repeated<{ readonly zone: string }>(),
  'set-share-last-seen': repeated<{ readonly enabled: boolean }>({ outlasts: true, replaces: {} }),
  'set-ai-allow-all': repeated<{ readonly on: boolean }>({ outlasts: true, replaces: {} }),
  'set-presence': now<{
    readonly status: DevicePresence;
    readonly busyUntil?: number | undefined;
    readonly transfers?: boolean | undefined;
  }>(),
};

/** None of these waits: hours later, a sign-out would hit devices that nobody meant. */
export const sessionSends = {
  'sessions-req': now(),
  'session-revoke': now<{ readonly sessionId: string }>(),
  'session-revoke-others': now(),
};

export const pushSends = {
  'push-register': later<{
    readonly token: string;
    readonly platform: 'android';
    readonly deviceId: string | undefined;
    readonly notifKey: string | undefined;
  }>({ replaces: { types: ['push-unregister'], about: 'token' } }),
  'push-unregister': later<{ readonly token: string }>({
    replaces: { types: ['push-register'], about: 'token' },
  }),
};
