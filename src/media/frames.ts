import type { SentFrames } from '../gateway/line/frameSets';

/** No upload and no key exchange outlives the connection it was begun on. */
export const mediaSends: SentFrames = {
  ephemeral: [
    'file-offer',
    'file-relay-request',
    'file-relay-fetch',
    'avatar-upload-request',
    'community-icon-upload-request',
    'media-upload-request',
    'device-key-register',
    'media-key-wrap',
    'media-key-bad',
    'chan-epoch-commit',
    'chan-epoch-wrap',
    'chan-epoch-bad',
    'media-rerequest',
    'media-have',
    'media-reserve-request',
    'media-reserve-done',
    'media-reserve-bad',
    'report-evidence-copy',
    'report-evidence-upload-req',
    'report-evidence-uploaded',
    'media-direct-status-req',
    'media-direct-want',
    'media-direct-done',
  ],
  // The picture itself is at the server by then.
  repeatable: ['avatar-commit', 'avatar-clear'],
  dedupeOnFlush: ['media-history-req', 'media-usage-req', 'media-remove-server-copy', 'media-fetch'],
};
