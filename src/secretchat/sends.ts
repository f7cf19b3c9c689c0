import { threadSends } from '../gateway/chats/sends';
import { now, type Open } from '../gateway/line/sentFrames';

interface OfDevice {
  readonly sdId: string;
}
interface OfHiddenKey {
  readonly hkId: string;
}
type Signed = Open<{ readonly roster: string; readonly sig: string }>;

/** Sent only once signed in: the server ties these frames to the device that the connection has claimed. */
const CLAIMED = { signedIn: true } as const;

/**
 * Messages and edits are not queued by the gateway: they have an outbox of their own, as they must be sealed again when
 * a roster has changed.
 */
export const secretSends = {
  'secret-dm-send': now<Open<{ readonly toUserId: string; readonly clientNonce: string }>>(CLAIMED),
  'secret-dm-edit': now<Open<{ readonly messageId: string }>>(CLAIMED),
  'secret-ct-req': now<{ readonly messageId: string; readonly editSeq: number }>(CLAIMED),

  // Frames that the secret threads share with the plain ones.
  'dm-history-req': threadSends['dm-history-req'],
  'dm-read': threadSends['dm-read'],
  'dm-typing': threadSends['dm-typing'],
  'dm-delete': threadSends['dm-delete'],
  'dm-react': threadSends['dm-react'],
  'dm-pin': threadSends['dm-pin'],

  'secret-status-req': now(),
  'secret-device-claim': now<OfDevice & { readonly sig: string }>(),
  'secret-identity-publish': now<Signed>(),
  'secret-identity-reset': now<Signed>(),
  'secret-roster-publish': now<Signed>(),
  'secret-roster-req': now<{
    readonly userId: string;
    readonly aikPub?: string;
    readonly sinceEpoch?: number;
  }>(),
  'secret-recovery-req': now(),
  'secret-recovery-restore': now<Signed>(),

  'secret-provision': now<Open<{ readonly step: string }>>(),
  'secret-pair-ticket-req': now(CLAIMED),
  'secret-pair-redeem': now<{ readonly ticket: string }>(),
  'secret-seal-request': now(CLAIMED),
  'secret-key-seals-req': now(CLAIMED),
  'secret-key-seal-put': now<OfDevice & { readonly seal: string }>(CLAIMED),

  'secret-hk-retained-req': now(),
  'secret-hk-bundles-req': now<OfHiddenKey & { readonly cursor?: string }>(),
  'secret-hk-bundle-put': now<Open<OfHiddenKey>>(CLAIMED),
  'secret-hk-backfill': now<{ readonly items: readonly object[] }>(CLAIMED),
  'secret-backfill-page-req': now<{ readonly cursor?: string }>(CLAIMED),
};
