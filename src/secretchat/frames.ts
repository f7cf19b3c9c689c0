import type { SentFrames } from '../gateway/line/frameSets';

/** The server ties these to the device that the connection has claimed. */
const claimBound = [
  'secret-dm-send',
  'secret-dm-edit',
  'secret-hk-backfill',
  'secret-backfill-page-req',
  'secret-key-seals-req',
  'secret-pair-ticket-req',
  'secret-ct-req',
  'secret-hk-bundle-put',
  'secret-key-seal-put',
  'secret-seal-request',
];

export const secretSends: SentFrames = {
  claimBound,
  ephemeral: [
    ...claimBound,
    'secret-device-claim',
    'secret-identity-publish',
    'secret-roster-publish',
    'secret-identity-reset',
    'secret-roster-req',
    'secret-status-req',
    'secret-provision',
    'secret-recovery-restore',
    'secret-recovery-req',
    'secret-hk-bundles-req',
    'secret-hk-retained-req',
    'secret-pair-redeem',
  ],
};
