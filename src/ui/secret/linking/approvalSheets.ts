// Decides which sheet covers the app while a device waits or is being approved.
import type { ApproverRun, SecretRun, SecretWaitingDevice } from '../../../secretchat/sync/syncState';
import type { ApprovalQuestion } from './approvalSurface';
import { isUnlisted } from './runText';

export type ApprovalSheetMode =
  | { readonly kind: 'question'; readonly question: ApprovalQuestion }
  /** A code has been scanned, and its run has not begun yet. */
  | { readonly kind: 'starting' }
  | { readonly kind: 'run'; readonly run: ApproverRun }
  | { readonly kind: 'error'; readonly text: string }
  | { readonly kind: 'hint'; readonly device: SecretWaitingDevice };

interface ApprovalState {
  readonly scanning: boolean;
  readonly question: ApprovalQuestion | null;
  readonly busy: boolean;
  readonly run: SecretRun | null;
  /**
   * The run as it was when the person closed its sheet. Each step of a run is a new object, which opens the sheet
   * again.
   */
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
 * Whether the approver may scan another code after this run. Not once the keys have been sent, when the new device has
 * to finish; nor if the new device was the one that scanned.
 */
export const scanAgainFits = (run: SecretRun): boolean =>
  ['declined', 'compromised', 'failed'].includes(run.phase) &&
  !isUnlisted(run) &&
  !(run.role === 'approver' && run.pair);

/** The newest device that waits for approval, while the app is in the foreground. */
export const waitingHint = (
  waiting: readonly SecretWaitingDevice[],
  foreground: boolean,
  now: number,
): SecretWaitingDevice | null => (foreground && waiting.find(({ expiresAt }) => expiresAt > now)) || null;

/** The devices that were announced, by session, with the time at which their request expires. */
export type ToldWaiting = Map<string, number>;

/** Notes a request, and returns whether to announce it: not if an earlier request of the same device is still valid. */
export function noteWaiting(
  told: ToldWaiting,
  { fromSession, expiresAt }: SecretWaitingDevice,
  now: number,
): boolean {
  const until = told.get(fromSession) ?? 0;
  told.set(fromSession, until > now ? Math.max(until, expiresAt) : expiresAt);
  return until <= now;
}
