import { createStore } from '../../state/store';

/** Who uses the app's one foreground service. */
interface Ownership {
  readonly owner: 'call' | 'transfer' | null;
  /** Whether the call's own notice is shown. */
  readonly callServiceUp: boolean;
}

const NOBODY: Ownership = { owner: null, callServiceUp: false };

/** Calls and transfers share the foreground service, and a call always gets it. */
export class ServiceOwner {
  private readonly store = createStore<Ownership>(
    NOBODY,
    (a, b) => a.owner === b.owner && a.callServiceUp === b.callServiceUp,
  );
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;
  /** The number of the last claim, so that a call that ended long ago can't release the claim of a newer one. */
  private claim = 0;
  private haltTransfers: (() => Promise<void>) | null = null;

  /** Gives the number of the claim once the transfers have stopped their service. */
  async claimForCall(): Promise<number> {
    const claim = ++this.claim;
    const halt = this.haltTransfers;
    this.haltTransfers = null;
    this.store.set({ owner: 'call', callServiceUp: false });
    await halt?.().catch(() => {});
    return claim;
  }

  setCallServiceUp(claim: number, callServiceUp: boolean): void {
    if (this.isCall(claim)) this.store.set({ owner: 'call', callServiceUp });
  }

  releaseFromCall(claim: number): void {
    if (this.isCall(claim)) this.store.set(NOBODY);
  }

  private isCall(claim: number): boolean {
    return claim === this.claim && this.get().owner === 'call';
  }

  /** False while the service is in use. `halt` is called when a call takes it over. */
  claimForTransfers(halt: () => Promise<void>): boolean {
    if (this.get().owner) return false;
    this.claim++;
    this.haltTransfers = halt;
    this.store.set({ owner: 'transfer', callServiceUp: false });
    return true;
  }

  releaseFromTransfers(): void {
    if (this.get().owner !== 'transfer') return;
    this.haltTransfers = null;
    this.store.set(NOBODY);
  }
}
