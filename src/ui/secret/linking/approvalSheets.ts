// Which sheet lies over the app while devices are let in.
import type { ApproverRun, SecretRun, SecretWaitingDevice } from '../../../secretchat/sync/syncState';
import type { ApprovalQuestion } from './approvalSurface';
import { isUnlisted } from './runText';

export type ApprovalSheetMode =
  | { readonly kind: 'question'; readonly question: ApprovalQuestion }
  /** A scanned code is being read. */
  | { readonly kind: 'starting' }
  | { readonly kind: 'run'; readonly run: ApproverRun }
  | { readonly kind: 'error'; readonly text: string }
  | { readonly kind: 'hint'; readonly device: SecretWaitingDevice };

interface ApprovalState {
  readonly scanning: boolean;
  readonly question: ApprovalQuestion | null;
  readonly busy: boolean;
  readonly run: SecretRun | null;
  /** The run whose sheet the person closed. Each step of a run is a record of its own. */
  readonly closedRun: SecretRun | null;
  readonly scanError: string | null;
  readonly hint: SecretWaitingDevice | null;
}

export function pickApprovalSheet(state: ApprovalState): ApprovalSheetMode | null {
  const { scanning, question, busy, run, closedRun, scanError, hint } = state;
  if (scanning) return null;
  const approving = run?.role === 'approver' ? run : null;
  if (question && approving?.phase === 'asking') return { kind: 'question', question };
  if (busy) return { kind: 'starting' };
  if (approving && approving !== closedRun) return { kind: 'run', run: approving };
  if (scanError !== null) return { kind: 'error', text: scanError };
  return hint && { kind: 'hint', device: hint };
}

/**
 * Whether another code may help. Not once the keys have gone out, when the new device has to finish; nor where that
 * device was the one to scan.
 */
export const scanAgainFits = (run: SecretRun): boolean =>
  ['declined', 'compromised', 'failed'].includes(run.phase) &&
  !isUnlisted(run) &&
  !(run.role === 'approver' && run.pair);

/** The newest device that waits on this screen's word. */
export const waitingHint = (
  waiting: readonly SecretWaitingDevice[],
  foreground: boolean,
  now: number,
): SecretWaitingDevice | null => (foreground && waiting.find(({ expiresAt }) => expiresAt > now)) || null;

/** Until when each waiting device has been told of, by its session. */
export type ToldWaiting = Map<string, number>;

/** Whether it is news: a device that asks again while its last request still runs is not. */
export function noteWaiting(
  told: ToldWaiting,
  { fromSession, expiresAt }: SecretWaitingDevice,
  now: number,
): boolean {
  const until = told.get(fromSession) ?? 0;
  told.set(fromSession, until > now ? Math.max(until, expiresAt) : expiresAt);
  return until <= now;
}
