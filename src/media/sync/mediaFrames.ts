import type { MediaDeviceKey } from '../../e2e/mediaKeys/sendKeys';
import { attachment, messageFrames } from '../../gateway/chats/frames';
import { connectionFrames } from '../../gateway/line/frames';
import { peopleFrames } from '../../gateway/people/frames';
import {
  byId,
  fields,
  flag,
  list,
  maybe,
  number,
  oneOf,
  or,
  type ReadBy,
  type Reader,
  record,
  text,
} from '../../gateway/readers';
import {
  knownMediaReason,
  knownMediaRequestState,
  knownUploadRefusedReason,
  type MediaHistoryItem,
} from '../../vocabulary/files/media';
import { MEDIA_RETENTION_TIERS } from '../../vocabulary/files/retention';
import type { ChannelEpochRef, MediaGrant, MediaUsageItem, PutGrant } from '../types';

const headers = or(byId(text), {});
const putGrant = { url: text, headers } satisfies Record<keyof PutGrant, unknown>;

const device = record<MediaDeviceKey>({ keyId: text, pub: text });
const epochRef = record<ChannelEpochRef>({
  channelId: text,
  epoch: number,
  kcv: maybe(text),
  wrap: maybe(text),
  devices: maybe(list(device)),
});

/** A device that lacks a key, and this device's own wrap of that key. */
const keyNeed = { forKeyId: text, forPub: text, ownWrap: text };
const ofEpoch = { channelId: text, epoch: number };

const ofEvidence = { reportId: text, mediaId: text };

export const mediaFrames = {
  'auth-ok': connectionFrames['auth-ok'],
  sessions: peopleFrames.sessions,
  'dm-deleted': messageFrames['dm-deleted'],
  'group-deleted': messageFrames['group-deleted'],
  'channel-deleted': messageFrames['channel-deleted'],

  'media-upload-grant': fields({
    // A Direct-only item gets an id, but no upload address.
    items: list(record<MediaGrant>({ mediaId: text, url: or(text, ''), headers })),
    devices: maybe(list(device)),
    legacy: maybe(flag),
    tier: maybe(text),
    epoch: maybe(epochRef),
  }),
  'media-upload-refused': fields({
    reason: knownUploadRefusedReason,
    usedBytes: maybe(number),
    quotaBytes: maybe(number),
  }),
  'media-url': fields({
    mediaId: text,
    url: text,
    expiresAt: or(number, 0),
    keyEnvelope: or(text, ''),
    wrap: maybe(text),
    epoch: maybe(fields({ ...ofEpoch, kcv: text, wrap: text, seal: text })),
    servedAs: maybe(text),
  }),
  'media-unavailable': fields({ mediaId: text, reason: knownMediaReason, retryAfterMs: maybe(number) }),
  'media-usage': fields({
    usedBytes: number,
    quotaBytes: number,
    items: list(
      record<MediaUsageItem>({
        mediaId: text,
        bytes: or(number, 0),
        conversationRef: or(text, ''),
        createdAt: or(number, 0),
        serverUntil: maybe(number),
        retention: maybe(oneOf(MEDIA_RETENTION_TIERS)),
      }),
    ),
    removed: maybe(text),
  }),
  'media-history': fields({
    conversationRef: text,
    before: maybe(number),
    items: list(
      record<MediaHistoryItem>({
        messageId: text,
        fromUserId: text,
        ts: number,
        attachments: or(list(attachment), []),
      }),
    ),
    hasMore: flag,
  }),
  'media-request-state': fields({ mediaId: text, state: knownMediaRequestState }),

  'device-key-registered': fields({ keyId: maybe(text), refused: maybe(text) }),
  'device-key-added': fields({ label: maybe(text), platform: maybe(text) }),
  'media-key-needed': fields({ items: list(fields({ mediaId: text, ...keyNeed })) }),
  'media-key': fields({ mediaIds: list(text) }),
  'chan-epoch-committed': fields({ ...ofEpoch, accepted: flag, kcv: maybe(text), wrap: maybe(text) }),
  'chan-epoch-needed': fields({ items: list(fields({ ...ofEpoch, kcv: text, ...keyNeed })) }),
  'chan-epoch-key': fields({ ...ofEpoch, kcv: text, wrap: text }),

  'media-wanted': fields({
    items: list(
      fields({
        mediaId: text,
        mime: or(text, ''),
        sha256: or(text, ''),
        bytes: or(number, 0),
        senderId: text,
      }),
    ),
  }),
  'media-reserve-grant': fields({
    mediaId: text,
    reserveId: text,
    ...putGrant,
    expiresAt: number,
    devices: maybe(list(device)),
    epoch: maybe(epochRef),
  }),
  'media-reserve-refused': fields({ mediaId: text, reason: or(text, '') }),

  'report-evidence-req': fields({
    reportId: text,
    items: list(
      fields({ mediaId: text, sha256: text, bytes: number, kind: text, mime: or(text, ''), senderId: text }),
    ),
  }),
  'report-evidence-grant': fields({ ...ofEvidence, aadId: text, ...putGrant }),
  'report-evidence-state': fields({ ...ofEvidence, state: text }),
} satisfies Readonly<Record<string, Reader<object>>>;

export type MediaFrames = {
  readonly [Type in keyof typeof mediaFrames]: ReadBy<(typeof mediaFrames)[Type]>;
};
