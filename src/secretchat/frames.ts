import type { ChainLink, CurrentHead, RosterPage } from '../e2e/roster/rosterTypes';
import { messageFrames } from '../gateway/chats/frames';
import { connectionFrames } from '../gateway/line/frames';
import { peopleFrames } from '../gateway/people/frames';
import {
  anyFields,
  anything,
  fields,
  flag,
  list,
  maybe,
  number,
  or,
  type ReadBy,
  type Reader,
  record,
  text,
} from '../gateway/readers';
import { isObject } from '../vocabulary/jsonObject';

/** Features that the app announces in each `hello`. */
export const identityOffers = { secretChats: true, secretV2: true };
export const threadOffers = { secretText: true };

interface SecretStatusDevice {
  readonly sdId: string;
  readonly v2: boolean;
  readonly lastClaimAt: number;
  readonly addedEpoch: number;
  readonly online: boolean;
}

export interface PendingResetStatus {
  readonly resetId: string;
  /** The reset was requested by this login. */
  readonly mine: boolean;
  readonly landsAt: number;
}

export interface SecretStatus {
  readonly hasIdentity: boolean;
  readonly devices: readonly SecretStatusDevice[];
  readonly pendingReset?: PendingResetStatus;
}

/** What the server tells of the account's secret chats; which fields there are depends on the kind. */
export interface ServerNotice {
  readonly kind: string;
  readonly label?: string;
  readonly sdId?: string;
  readonly how?: string;
  readonly resetId?: string;
  readonly landsAt?: number;
}

const isHead = (value: unknown): value is CurrentHead =>
  isObject(value) &&
  typeof value.aikPub === 'string' &&
  typeof value.hash === 'string' &&
  Number.isSafeInteger(value.epoch);

const isSigned = (value: unknown): boolean =>
  isObject(value) && typeof value.roster === 'string' && typeof value.sig === 'string';

const isLink = (value: unknown): value is ChainLink =>
  isObject(value) && [value.fromAikPub, value.toAikPub, value.link].every((text) => typeof text === 'string');

/**
 * Accepts a page whole or not at all: with a part left out it would say something else, and the account would be blamed
 * for that. A part that is null counts as missing. The vault checks the rosters themselves.
 */
const rosterPage: Reader<RosterPage> = (value) => {
  if (!isObject(value)) return undefined;
  const page = Object.fromEntries(Object.entries(value).filter(([, part]) => part !== null));
  const { userId, entries, links, current, more, chainAikPub, link, inbound } = page;
  const isSound =
    typeof userId === 'string' &&
    Array.isArray(entries) &&
    entries.every(isSigned) &&
    typeof more === 'boolean' &&
    (links === undefined || (Array.isArray(links) && links.every(isLink))) &&
    (current === undefined || isHead(current)) &&
    (chainAikPub === undefined || typeof chainAikPub === 'string') &&
    (inbound === undefined || isLink(inbound)) &&
    (link === undefined ||
      (isObject(link) && typeof link.fromAikPub === 'string' && typeof link.sig === 'string'));
  return isSound ? (page as unknown as RosterPage) : undefined;
};

const refused = maybe(text);

export const secretFrames = {
  'secret-status': record<SecretStatus>({
    hasIdentity: flag,
    devices: or(
      list(
        record<SecretStatusDevice>({
          sdId: text,
          v2: flag,
          lastClaimAt: or(number, 0),
          addedEpoch: or(number, 0),
          online: flag,
        }),
      ),
      [],
    ),
    pendingReset: maybe(record<PendingResetStatus>({ resetId: text, mine: flag, landsAt: number })),
  }),
  'secret-claimed': fields({ refused }),
  'secret-roster': rosterPage,
  'secret-roster-changed': fields({ userId: text, aikPub: text, epoch: number }),
  'secret-roster-refused': fields({ userId: text, reason: or(text, '') }),
  'secret-notice': fields({
    notice: record<ServerNotice>({
      kind: text,
      label: maybe(text),
      sdId: maybe(text),
      how: maybe(text),
      resetId: maybe(text),
      landsAt: maybe(number),
    }),
    at: number,
  }),
  'secret-key-seals': fields({ seals: anything }),
  'secret-seal-request-result': fields({ ok: flag, refused }),
  'secret-hk-retained': fields({ retained: anything, evicted: maybe(anything) }),
  'secret-hk-bundles': fields({ hkId: text, bundles: or(list(anyFields), []), cursor: maybe(text) }),
  'secret-hk-bundles-refused': fields({ hkId: text, reason: or(text, '') }),
  'secret-hk-bundle-put-result': fields({ hkId: text }),
  'secret-recovery': fields({ blob: maybe(text), updatedAt: maybe(number), refused }),
  'secret-result': fields({ op: text, ok: flag, refused, landsAt: maybe(number) }),
  'secret-device-waiting': fields({
    fromSession: text,
    sdId: text,
    label: or(text, ''),
    platform: or(text, ''),
    until: or(number, 0),
  }),
  'secret-provision': fields({
    step: text,
    fromSession: text,
    fromSdId: maybe(text),
    data: or(text, ''),
  }),
  'secret-pair-ticket': fields({ ticket: maybe(text), refused }),
  'secret-pair-redeem-result': fields({ ticket: text, ok: flag, refused }),
  'secret-pair-redeemed': fields({ ticket: text, sessionId: text, conflict: flag }),
  'secret-ct': fields({ messageId: text, editSeq: number, ct: text }),
  'secret-ct-refused': fields({ messageId: text, reason: or(text, '') }),
  'secret-backfill-page': fields({ rows: or(list(anyFields), []), cursor: maybe(text), refused }),
  'secret-hk-backfill-result': fields({
    refused: or(list(fields({ reason: or(text, '') })), []),
  }),
};

/** What a frame of each type holds. */
export type SecretFrames = {
  readonly [T in keyof typeof secretFrames]: { readonly type: T } & ReadBy<(typeof secretFrames)[T]>;
};
export type SecretFrame = SecretFrames[keyof SecretFrames];

type ThreadFrameType =
  | 'dm'
  | 'dm-history'
  | 'dm-deleted'
  | 'dm-reaction'
  | 'dm-pinned'
  | 'dm-typing'
  | 'dm-rejected'
  | 'dm-receipt'
  | 'read-elsewhere';

/** Frames that the secret threads share with the plain ones. */
export type MessageFrames = {
  readonly [T in ThreadFrameType]: { readonly type: T } & ReadBy<(typeof messageFrames)[T]>;
};

const { 'auth-ok': authOk, 'features-update': featuresUpdate } = connectionFrames;

/** Frames for the identity side. */
export const identityFrames = { 'auth-ok': authOk, 'features-update': featuresUpdate, ...secretFrames };

/** Frames for the secret threads; from `dm` on only those that belong to one. */
export const threadFrames = {
  'auth-ok': authOk,
  'features-update': featuresUpdate,
  'conversation-list': peopleFrames['conversation-list'],
  'dm-rejected': messageFrames['dm-rejected'],
  'dm-deleted': messageFrames['dm-deleted'],
  'dm-reaction': messageFrames['dm-reaction'],
  'dm-pinned': messageFrames['dm-pinned'],
  dm: messageFrames.dm,
  'dm-history': messageFrames['dm-history'],
  'dm-edited': messageFrames['dm-edited'],
  'dm-typing': messageFrames['dm-typing'],
  'dm-receipt': messageFrames['dm-receipt'],
  'read-elsewhere': messageFrames['read-elsewhere'],
};
