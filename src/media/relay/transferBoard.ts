import { log } from '../../platform/log';
import { createStore, patch } from '../../state/store';
import {
  isTerminalPhase,
  mergeRecord,
  patchTransfer,
  type TransferDirection,
  type TransferPatch,
  type TransferRecord,
  type TransferView,
  type TransferViews,
} from '../../vocabulary/files/transfers';
import { withKey } from '../../vocabulary/maps';
import type { TransferHolds } from '../service/transferHolds';

interface TransfersState {
  readonly views: TransferViews;
  /** Ids of the transfers that this phone is working on, or will work on once the server lets it. */
  readonly running: ReadonlySet<string>;
}

interface BoardHosts {
  readonly holds: TransferHolds;
  readonly selfId: () => string;
  /** The time to show for a new transfer with this person, in ms since 1970. */
  readonly nowWith: (userId: string) => number;
}

type AnnouncedFile = Pick<TransferView, 'transferId' | 'name' | 'size' | 'mime' | 'sha256' | 'mode'>;

/** The transfers as they are shown, and this phone's jobs for them. A job is aborted when its transfer ends. */
export class TransferBoard<Own extends object> {
  readonly store = createStore<TransfersState>({ views: new Map(), running: new Set() });
  private readonly jobs = new Map<string, AbortController>();
  /** What this phone keeps for the transfers that it may still work on, by transfer id. */
  private readonly owned = new Map<string, Own>();
  readonly get = this.store.get;

  constructor(private readonly hosts: BoardHosts) {}

  viewOf(transferId: string): TransferView | undefined {
    return this.get().views.get(transferId);
  }

  /** Also aborts the jobs of transfers that have ended. */
  setViews(views: TransferViews): void {
    patch(this.store, { views });
    const isOver = (transferId: string) => {
      const phase = views.get(transferId)?.phase;
      return phase === undefined || isTerminalPhase(phase);
    };
    for (const [transferId, job] of this.jobs) if (isOver(transferId)) job.abort();
    for (const transferId of [...this.owned.keys()]) if (isOver(transferId)) this.owned.delete(transferId);
    this.showRunning();
  }

  change(transferId: string, fields: TransferPatch, options?: { readonly allowRevive: boolean }): void {
    this.setViews(patchTransfer(this.get().views, transferId, fields, options));
  }

  begin(
    file: AnnouncedFile,
    direction: TransferDirection,
    otherUserId: string,
    phase: 'offered' | 'ready',
  ): void {
    const { transferId, name, size, mime, sha256, mode } = file;
    const { selfId, nowWith } = this.hosts;
    const [fromUserId, toUserId] =
      direction === 'incoming' ? [otherUserId, selfId()] : [selfId(), otherUserId];
    const view: TransferView = {
      transferId,
      direction,
      fromUserId,
      toUserId,
      otherUserId,
      name,
      size,
      mime,
      mode,
      phase,
      ...(sha256 && { sha256 }),
      progress: 0,
      ts: this.viewOf(transferId)?.ts ?? nowWith(otherUserId),
    };
    this.setViews(withKey(this.get().views, transferId, view));
  }

  merge(records: readonly TransferRecord[]): void {
    const selfId = this.hosts.selfId();
    const merged = records.reduce((views, record) => {
      const { transferId, toUserId, mode, state } = record;
      // The server thinks that this phone is downloading the file, but the app has been restarted since: it can be
      // downloaded again.
      const isStranded =
        state === 'downloading' && mode === 'relay' && toUserId === selfId && !this.jobs.has(transferId);
      return mergeRecord(views, isStranded ? { ...record, state: 'ready' } : record, selfId);
    }, this.get().views);
    this.setViews(merged);
  }

  own(transferId: string, own: Own): void {
    this.owned.set(transferId, own);
    this.showRunning();
  }

  ownOf(transferId: string): Own | undefined {
    return this.owned.get(transferId);
  }

  /** Transfers of this phone without a running job. */
  idle(): (readonly [string, Own])[] {
    return [...this.owned].filter(([transferId]) => !this.jobs.has(transferId));
  }

  /** Runs the job of a transfer, unless it has one already. A failure changes the view; an abort doesn't. */
  async run(
    transferId: string,
    kind: 'send' | 'receive',
    work: (signal: AbortSignal) => Promise<void>,
    onFailure: (error: unknown) => TransferPatch,
  ): Promise<void> {
    if (this.jobs.has(transferId)) return;
    const job = new AbortController();
    const release = this.hosts.holds.hold(kind);
    this.jobs.set(transferId, job);
    this.showRunning();
    let failure: TransferPatch | null = null;
    try {
      await work(job.signal);
    } catch (error) {
      if (!job.signal.aborted) {
        log.warn(`[files] relay ${kind === 'send' ? 'upload' : 'download'} failed`, error);
        failure = onFailure(error);
      }
    }
    release();
    if (this.jobs.get(transferId) === job) this.jobs.delete(transferId);
    if (failure) this.change(transferId, failure);
    this.showRunning();
  }

  stop(transferId: string): void {
    this.jobs.get(transferId)?.abort();
    this.owned.delete(transferId);
    this.showRunning();
  }

  reset(): void {
    for (const job of this.jobs.values()) job.abort();
    this.jobs.clear();
    this.owned.clear();
    this.store.reset();
  }

  private showRunning(): void {
    const next = new Set([...this.owned.keys(), ...this.jobs.keys()]);
    const { running } = this.get();
    if (next.size === running.size && [...next].every((id) => running.has(id))) return;
    patch(this.store, { running: next });
  }
}
