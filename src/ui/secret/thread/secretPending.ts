// The person's secret messages that the server has not stored yet, as rows of their thread.
import type { SecretDmRow, SecretPendingSend } from '../../../secretchat/messages/messageState';
import type { SecretSendBlock } from '../../../secretchat/messages/sealing';
import type { SendCode, SendOptions } from '../../../secretchat/messages/sending';
import { secretThreadText } from '../../../secretchat/texts/thread';
import { DM_SEND_FAILURES, type PendingSend } from '../../../vocabulary/chat/pendingRows';
import type { SendFailureCode } from '../../../vocabulary/chat/sendFailures';
import type { UnsentMessages } from '../../thread/conversation';

const TEXT = secretThreadText;

/**
 * A message that this phone refused to send. It is lost when its thread closes, since text is never stored unencrypted.
 */
export interface LocalSendFailure extends Pick<SendOptions, 'replyTo'> {
  readonly nonce: string;
  readonly text: string;
  readonly at: number;
  readonly reason: SendCode;
}

const LOCAL_PREFIX = 'local:';
let localFailures = 0;

export const localFailureNonce = (now: number): string =>
  `${LOCAL_PREFIX}${now.toString(36)}:${++localFailures}`;

export const isLocalFailureNonce = (nonce: string): boolean => nonce.startsWith(LOCAL_PREFIX);

const secretFailureOf = (reason: string | undefined): SendFailureCode =>
  DM_SEND_FAILURES.find((code) => code === reason) ?? 'timeout';

/** Why a message could not be sent or edited. */
export const refusalLabel = (reason: SendCode, peerName: string, failed = TEXT.sendFailed): string =>
  reason === 'failed' ? failed : (TEXT.block(reason, peerName) ?? failed);

type Wordings = NonNullable<UnsentMessages['wordings']>;

export function secretPendingRows(
  pending: readonly SecretPendingSend[],
  failures: readonly LocalSendFailure[],
  peerId: string,
  peerName: string,
  block: SecretSendBlock | null = null,
  messages: readonly SecretDmRow[] = [],
): { readonly rows: readonly PendingSend[]; readonly wordings: Wordings } {
  const wordings = new Map<string, { readonly label: string; readonly retryable: boolean }>();
  const quoting = (to: SendOptions['replyTo']) => {
    const isQuoted = ({ secretRow: row }: SecretDmRow) =>
      row.state === 'ok' && row.uuid === to?.uuid && row.fromUserId === to.fromUserId;
    const replyToId = to && messages.findLast(isQuoted)?.id;
    return replyToId && { extra: { replyToId } };
  };
  const written = pending.filter((send) => send.peerId === peerId && send.text.trim() !== '');
  const rows = written.map(({ clientNonce: nonce, text: body, at: queuedAt, state, reason, extra }) => {
    const row: PendingSend = { nonce, conversation: peerId, body, queuedAt, ...quoting(extra?.replyTo) };
    if (state !== 'failed') return row;
    if (block && block !== 'not-claimed') {
      wordings.set(nonce, { label: refusalLabel(block, peerName), retryable: false });
    }
    return { ...row, failed: secretFailureOf(reason) };
  });
  for (const { nonce, text: body, at: queuedAt, reason, replyTo } of failures) {
    rows.push({ nonce, conversation: peerId, body, queuedAt, failed: 'timeout', ...quoting(replyTo) });
    wordings.set(nonce, { label: refusalLabel(reason, peerName), retryable: true });
  }
  return { rows, wordings };
}
