import type { MessageKind, SecretHeader } from '../../e2e/message/header';
import type { SecretEnvelope, SecretOpenFailure, SecretOpenWarning } from '../../e2e/message/openMessage';
import type { SecretPayload } from '../../e2e/message/payload';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { SendFailureReason } from '../../vocabulary/chat/sendFailures';
import { isObject } from '../../vocabulary/jsonObject';

/** An envelope as the server delivers it: a long ciphertext is left out, and fetched separately. */
export interface DeliveredEnvelope extends SecretEnvelope {
  readonly ctLen?: number;
}

/** "equivocation": the author signed two texts for one version. */
export type RowWarning = SecretOpenWarning | 'equivocation';

export interface OpenedRowView
  extends Pick<SecretPayload, 'allowForwardOut' | 'replyTo' | 'forwardedFrom'>,
    Pick<SecretHeader, 'uuid' | 'editSeq' | 'sentAt'> {
  readonly state: 'ok';
  readonly red: false;
  readonly kind: MessageKind;
  readonly deviceLabel: string;
  readonly fromUserId: string;
  readonly toUserId: string;
  readonly warnings: readonly RowWarning[];
}

interface ClosedRowView extends Partial<Pick<SecretHeader, 'uuid' | 'editSeq' | 'kind'>> {
  readonly state: 'opening' | SecretOpenFailure;
  /** The message may have been tampered with. */
  readonly red: boolean;
  readonly warnings: readonly [];
}

export type SecretRowView = OpenedRowView | ClosedRowView;

export interface SecretDmRow extends Omit<ChatMessage, 'envelope'> {
  readonly toUserId: string;
  readonly envelope: DeliveredEnvelope | null;
  readonly secretRow: SecretRowView;
}

/**
 * What tells a row apart from all others. Its id alone doesn't: a server that lies, or that was set back and gives ids
 * again, uses one in several threads.
 */
export const rowKey = (peerId: string, id: string): string => `${peerId} ${id}`;

/** Whether opening was tried, and the message can't be read here for now. */
export const isShut = ({ secretRow: { state } }: SecretDmRow): boolean =>
  !['ok', 'opening', 'stale'].includes(state);

export interface SecretThreadSummary {
  /** The friend's user id. */
  readonly id: string;
  readonly lastActivityTs: number;
  readonly unread: number;
}

export interface SecretThread {
  /** In ascending `ts`, then `id`. */
  readonly messages: readonly SecretDmRow[];
  readonly hasMore: boolean;
  readonly loading: boolean;
  readonly readUpTo: number | null;
  readonly readAt: number | null;
  readonly typing: boolean;
  /** Whether the friend lets messages be forwarded out of the chat; null before anything said so. */
  readonly peerAllowsOut: boolean | null;
  readonly myAllowsOut: boolean;
}

export const EMPTY_THREAD: SecretThread = {
  messages: [],
  // Older messages may exist until a page of the history says otherwise.
  hasMore: true,
  loading: false,
  readUpTo: null,
  readAt: null,
  typing: false,
  peerAllowsOut: null,
  myAllowsOut: false,
};

export type SendExtra = Pick<SecretPayload, 'replyTo' | 'forwardedFrom'>;

export interface SecretSendFrame {
  readonly type: 'secret-dm-send';
  readonly toUserId: string;
  readonly header: string;
  readonly ct: string;
  readonly sig: string;
  readonly wraps: readonly { readonly sdId: string; readonly wrap: string }[];
  readonly hkWraps?: readonly { readonly userId: string; readonly hkId: string; readonly wrap: string }[];
  readonly clientNonce: string;
  readonly [field: string]: unknown;
}

/** A message that the server has not confirmed. */
export interface SecretPendingSend {
  readonly clientNonce: string;
  readonly peerId: string;
  /** Empty for a change of the consent to forwarding. */
  readonly text: string;
  readonly at: number;
  readonly state: 'waiting' | 'sending' | 'failed';
  readonly reason?: SendFailureReason;
  /** The message was written to a socket, so it may have arrived. */
  readonly sent?: true;
  /** Absent while the message is being sealed. */
  readonly frame?: SecretSendFrame;
  readonly extra?: SendExtra;
  /** Whether the person allowed forwarding when they wrote the message; absent while the thread had not been read. */
  readonly allow?: boolean;
  /** How often the server has refused the message, as a roster is newer than the one it was sealed for. */
  readonly refusals?: number;
  /** How often the message was written to a socket and never arrived. */
  readonly losses?: number;
}

export interface SecretDmState {
  /** The server takes secret messages. */
  readonly enabled: boolean;
  /** Newest activity first. */
  readonly threads: readonly SecretThreadSummary[];
  readonly byPeer: ReadonlyMap<string, SecretThread>;
  readonly pending: readonly SecretPendingSend[];
}

export const NO_MESSAGES: SecretDmState = { enabled: false, threads: [], byPeer: new Map(), pending: [] };

const isText = (value: unknown): value is string => typeof value === 'string';

/** Null for an envelope that no device could open. */
export function readEnvelope(value: unknown): DeliveredEnvelope | null {
  if (!isObject(value)) return null;
  const { header, ct, sig, wrap, hkWraps, ctLen } = value;
  if (!isText(header) || !isText(ct) || !isText(sig)) return null;
  const own = Array.isArray(hkWraps)
    ? hkWraps.filter((one) => isObject(one) && isText(one.hkId) && isText(one.wrap))
    : [];
  return {
    header,
    ct,
    sig,
    ...(isText(wrap) && { wrap }),
    ...(own.length > 0 && { hkWraps: own }),
    ...(ct === '' && Number.isFinite(ctLen) && { ctLen: ctLen as number }),
  };
}

export const closedRow = (state: ClosedRowView['state'], { red } = { red: false }): ClosedRowView => ({
  state,
  red,
  warnings: [],
});

const byTime = (a: SecretDmRow, b: SecretDmRow): number => a.ts - b.ts || (a.id < b.id ? -1 : 1);

/**
 * Each message once, and those of one time in the order of their ids, whatever the server says: if it lies and names one
 * several times, the last place counts. Gives the very same list if that is so already.
 */
export function tidyRows(rows: readonly SecretDmRow[]): readonly SecretDmRow[] {
  const last = new Map(rows.map(({ id }, at) => [id, at]));
  const each = last.size < rows.length ? rows.filter(({ id }, at) => last.get(id) === at) : rows;
  return each.every((row, at) => at === 0 || byTime(each[at - 1]!, row) < 0) ? each : [...each].sort(byTime);
}
