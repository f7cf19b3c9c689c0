// File transfers between two people: how the server's records and local progress are merged into one view of each, and
// the texts and actions of its row.
import { pruneWhere, withKey } from '../maps';

const ACTIVE_PHASES = ['accepted', 'connecting', 'transferring', 'uploading', 'downloading'] as const;
const TERMINAL_PHASES = ['completed', 'delivered', 'declined', 'cancelled', 'expired', 'failed'] as const;

/** The phases of a running transfer, in order. */
const COURSE: readonly string[] = [
  'offered',
  'accepted',
  'connecting',
  'transferring',
  'uploading',
  'ready',
  'downloading',
];

export type TransferPhase =
  'offered' | 'ready' | (typeof ACTIVE_PHASES)[number] | (typeof TERMINAL_PHASES)[number];
export type TransferMode = 'relay' | 'p2p';
export type TransferDirection = 'incoming' | 'outgoing';

export interface TransferRecord {
  readonly transferId: string;
  readonly fromUserId: string;
  readonly toUserId: string;
  readonly name: string;
  readonly size: number;
  readonly mime: string;
  readonly mode: TransferMode;
  readonly state: TransferPhase;
  readonly ts: number;
}

export interface TransferView {
  readonly transferId: string;
  readonly direction: TransferDirection;
  readonly fromUserId: string;
  readonly toUserId: string;
  readonly otherUserId: string;
  readonly name: string;
  readonly size: number;
  readonly mime: string;
  readonly mode: TransferMode;
  /** From the offer; the server's records don't contain it. */
  readonly sha256?: string;
  readonly phase: TransferPhase;
  /** From 0 to 1. */
  readonly progress: number;
  /** Why a job on this device failed. */
  readonly error?: string;
  /** The server's reason for closing the transfer, set together with `resumable`. */
  readonly closedReason?: string;
  readonly resumable?: boolean;
  /** Left out of lists. */
  readonly superseded?: boolean;
  readonly ts: number;
}

export type TransferViews = ReadonlyMap<string, TransferView>;

const isActivePhase = (phase: string): boolean => (ACTIVE_PHASES as readonly string[]).includes(phase);
export const isTerminalPhase = (phase: string): boolean =>
  (TERMINAL_PHASES as readonly string[]).includes(phase);
const hasArrived = (phase: string): boolean => phase === 'completed' || phase === 'delivered';

const directionFor = (fromUserId: string, selfId: string): TransferDirection =>
  fromUserId === selfId ? 'outgoing' : 'incoming';

const otherOf = (fromUserId: string, toUserId: string, selfId: string): string =>
  fromUserId === selfId ? toUserId : fromUserId;

export function recordToView(record: TransferRecord, selfId: string): TransferView {
  const { transferId, fromUserId, toUserId, name, size, mime, mode, state, ts } = record;
  return {
    transferId,
    direction: directionFor(fromUserId, selfId),
    fromUserId,
    toUserId,
    otherUserId: otherOf(fromUserId, toUserId, selfId),
    name,
    size,
    mime,
    mode,
    phase: state,
    progress: hasArrived(state) ? 1 : 0,
    ts,
  };
}

/** The phase that a closing reason stands for; with any other reason the transfer keeps its phase. */
export function closedReasonToPhase(reason: string): TransferPhase | undefined {
  switch (reason) {
    case 'declined':
    case 'cancelled':
    case 'expired':
    case 'failed':
      return reason;
    default:
      return undefined;
  }
}

const COMPARED = [
  'direction',
  'fromUserId',
  'toUserId',
  'otherUserId',
  'name',
  'size',
  'mime',
  'mode',
  'sha256',
  'phase',
  'progress',
  'error',
  'closedReason',
  'resumable',
  'superseded',
  'ts',
] as const satisfies readonly (keyof TransferView)[];

const viewsEqual = (a: TransferView, b: TransferView): boolean =>
  COMPARED.every((field) => a[field] === b[field]);

const replaced = (views: TransferViews, old: TransferView, next: TransferView): TransferViews =>
  viewsEqual(old, next) ? views : withKey(views, old.transferId, next);

/** Merges a server record, which never moves a transfer back to an earlier phase. */
export function mergeRecord(views: TransferViews, record: TransferRecord, selfId: string): TransferViews {
  const fresh = recordToView(record, selfId);
  const old = views.get(record.transferId);
  if (!old) return withKey(views, record.transferId, fresh);
  const isBehind = COURSE.indexOf(fresh.phase) < COURSE.indexOf(old.phase);
  const keepsPhase = !isTerminalPhase(fresh.phase) && (isBehind || isTerminalPhase(old.phase));
  const phase = keepsPhase ? old.phase : fresh.phase;
  const progress = isTerminalPhase(phase) && phase !== 'failed' ? 1 : old.progress;
  return replaced(views, old, { ...old, ...fresh, phase, progress });
}

export type TransferPatch = Partial<Omit<TransferView, 'transferId'>>;

/**
 * Late progress never reopens a finished transfer. Only a failed one can start again, and only by a
 * patch that asks for it with `allowRevive`.
 */
export function patchTransfer(
  views: TransferViews,
  transferId: string,
  patch: TransferPatch,
  { allowRevive = false }: { allowRevive?: boolean } = {},
): TransferViews {
  const view = views.get(transferId);
  if (!view) return views;
  const mayMove =
    !isTerminalPhase(view.phase) ||
    (patch.phase !== undefined && (isTerminalPhase(patch.phase) || (allowRevive && view.phase === 'failed')));
  const held = mayMove ? {} : { phase: view.phase, progress: view.progress };
  return replaced(views, view, { ...view, ...patch, ...held });
}

/** Each person's transfers, oldest first. */
export function indexByUser(views: TransferViews): ReadonlyMap<string, readonly TransferView[]> {
  const byUser = new Map<string, TransferView[]>();
  for (const view of views.values()) {
    if (view.superseded) continue;
    const list = byUser.get(view.otherUserId);
    if (list) list.push(view);
    else byUser.set(view.otherUserId, [view]);
  }
  for (const list of byUser.values()) list.sort((a, b) => a.ts - b.ts);
  return byUser;
}

export const pruneTransfers = (views: TransferViews, userIds: ReadonlySet<string>): TransferViews =>
  pruneWhere(views, (view) => !userIds.has(view.otherUserId));

/** The texts of the row in each phase: the receiver's, then the sender's. */
const STATUS: Readonly<Record<Exclude<TransferPhase, 'offered'>, readonly [string, string]>> = {
  accepted: ['Accepted — connecting…', 'Accepted — connecting…'],
  connecting: ['Connecting…', 'Connecting…'],
  transferring: ['Receiving…', 'Sending…'],
  uploading: ['Uploading…', 'Uploading…'],
  downloading: ['Downloading…', 'Downloading…'],
  ready: ['Ready to download', 'Waiting for them to download…'],
  completed: ['Downloaded', 'Sent'],
  delivered: ['Downloaded', 'Delivered'],
  declined: ['You declined', 'Declined'],
  cancelled: ['Cancelled', 'Cancelled'],
  expired: ['Expired', 'Expired'],
  failed: ['Failed', 'Failed'],
};
const OFFERED: Readonly<Record<TransferMode, readonly [string, string]>> = {
  relay: ['Incoming file…', 'Preparing upload…'],
  p2p: ['Wants to send you a file', 'Waiting to be accepted…'],
};

/** Undefined for a phase that this version doesn't know. */
export function transferStatusLabel(
  phase: TransferPhase,
  direction: TransferDirection,
  mode: TransferMode,
): string | undefined {
  const texts =
    phase === 'offered'
      ? OFFERED[mode === 'relay' ? 'relay' : 'p2p']
      : Object.hasOwn(STATUS, phase)
        ? STATUS[phase]
        : undefined;
  return texts?.[direction === 'incoming' ? 0 : 1];
}

export type TransferTone = 'offer' | 'ready' | 'progress' | 'success' | 'danger' | 'muted';

export function transferTone(phase: TransferPhase): TransferTone {
  if (phase === 'offered') return 'offer';
  if (phase === 'ready') return 'ready';
  if (isActivePhase(phase)) return 'progress';
  if (hasArrived(phase)) return 'success';
  return phase === 'failed' ? 'danger' : 'muted';
}

export const showsProgressBar = isActivePhase;

export interface TransferActions {
  readonly accept: boolean;
  readonly decline: boolean;
  readonly save: boolean;
  readonly cancel: boolean;
  readonly reveal: boolean;
  /** Show a progress bar. */
  readonly progress: boolean;
}

const NO_ACTIONS: TransferActions = {
  accept: false,
  decline: false,
  save: false,
  cancel: false,
  reveal: false,
  progress: false,
};

export function transferActions(
  phase: TransferPhase,
  direction: TransferDirection,
  mode: TransferMode,
  /** `holdsFile`: the received file is on this device; `running`: this device moves its bytes. */
  row: { readonly holdsFile: boolean; readonly running: boolean },
): TransferActions {
  const incoming = direction === 'incoming';
  if (incoming && phase === 'offered') return { ...NO_ACTIONS, accept: mode === 'p2p', decline: true };
  if (incoming && phase === 'ready') return { ...NO_ACTIONS, save: true, decline: true };
  if (incoming && hasArrived(phase)) return { ...NO_ACTIONS, reveal: row.holdsFile };
  const active = isActivePhase(phase);
  const waiting = !incoming && (phase === 'offered' || phase === 'ready');
  // After a restart nobody continues the upload, while the receiver still waits: the sender can only cancel it.
  if (!row.running) return { ...NO_ACTIONS, cancel: !incoming && mode === 'relay' && (active || waiting) };
  return { ...NO_ACTIONS, cancel: active || waiting, progress: active };
}

/** The status line of a transfer that runs on another device of this account. */
export function bystanderStatusLabel(
  phase: TransferPhase,
  direction: TransferDirection,
  device: string,
): string | undefined {
  const incoming = direction === 'incoming';
  if (isActivePhase(phase)) return incoming ? `Receiving on ${device}…` : `Sending from ${device}…`;
  if (hasArrived(phase)) return incoming ? `Received on ${device}` : `Sent from ${device}`;
  return undefined;
}

export const holderStatusLabel = (phase: TransferPhase, direction: TransferDirection): string | undefined =>
  direction === 'incoming' && hasArrived(phase) ? 'Saved on this device' : undefined;
