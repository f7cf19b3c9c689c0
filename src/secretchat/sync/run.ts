// The one run by which a device is brought into the secret chats: what the screens show of it, when it runs out,
// and whom to tell when it ends.
import { SECRET_PROVISION_TTL_MS } from '../../e2e/limits';
import type { Cancel } from '../../platform/clock';
import type { SyncCore } from './syncCore';
import { type ApproverRun, isRunLive, type NewcomerRun, type SecretRun } from './syncState';

export interface Provision {
  readonly step: 'await' | 'offer' | 'hello' | 'key' | 'confirm' | 'abort';
  readonly data?: string;
  readonly toSession?: string;
  readonly toSdId?: string;
  readonly sdId?: string;
}

type Changes = Partial<Omit<ApproverRun, 'role'>> | Partial<Omit<NewcomerRun, 'role'>>;

/** Who takes part on the other side. */
interface Peers {
  /** Of the exchange under way. */
  session: string | null;
  /** Sessions whose offers were answered. */
  readonly offers: Set<string>;
  /** The approver of a link or of a scanned code. */
  approverSdId: string | null;
  newcomerSdId: string | null;
  /** The session that took the link or the ticket, and one that said hello before that was known. */
  redeemer: string | null;
  early: string | null;
  ticket: string | null;
  /** This device's word that it holds the keys, which a line that breaks may swallow. */
  confirm: Provision | null;
}

const nobody = (): Peers => ({
  session: null,
  offers: new Set(),
  approverSdId: null,
  newcomerSdId: null,
  redeemer: null,
  early: null,
  ticket: null,
  confirm: null,
});

export class Run {
  peers = nobody();
  /** Rises whenever a run ends or begins, for whoever waited meanwhile. */
  number = 0;
  private stopTimer: Cancel = () => {};

  constructor(private readonly core: SyncCore) {}

  get current(): SecretRun | null {
    return this.core.state.run;
  }

  get live(): SecretRun | null {
    const { current } = this;
    return isRunLive(current) ? current : null;
  }

  provision(frame: Provision): void {
    this.core.send({ type: 'secret-provision', ...frame });
  }

  open(run: SecretRun, peers: Partial<Peers> = {}): void {
    this.number++;
    this.peers = { ...nobody(), ...peers };
    this.core.set({ run: { ...run, expiresAt: this.arm() } });
  }

  /** The time that the other side has from now on. */
  arm(): number {
    this.stopTimer();
    this.stopTimer = this.core.clock.setTimer(SECRET_PROVISION_TTL_MS + 1000, () => this.expire());
    return this.core.clock.now() + SECRET_PROVISION_TTL_MS;
  }

  /** From here on it takes as long as it takes. */
  disarm(changes: Changes): void {
    this.stopTimer();
    const { current } = this;
    if (!current) return;
    const { expiresAt: _expiresAt, ...run } = { ...current, ...changes };
    this.core.set({ run: run as SecretRun });
  }

  change(changes: Changes): void {
    const { current } = this;
    if (current) this.core.set({ run: { ...current, ...changes } as SecretRun });
  }

  /** Timers sleep while the app is in the background, so every frame looks at the time as well. */
  expire(): void {
    const expiresAt = this.live?.expiresAt;
    if (expiresAt !== undefined && this.core.clock.now() >= expiresAt) this.fail('timed-out');
  }

  /** The reason "aborted" came from the other side, which knows it already. */
  fail(reason?: string): void {
    // A list that is signed still goes out, and lets the newcomer in.
    if (reason !== 'aborted' && this.live?.phase !== 'publishing') this.tellPeers();
    this.drop();
    this.disarm({ phase: 'failed', ...(reason && { reason }) });
  }

  private tellPeers(): boolean {
    const { session, offers } = this.peers;
    const sessions = new Set([...offers, ...(session ? [session] : [])]);
    for (const toSession of sessions) this.provision({ step: 'abort', toSession });
    return sessions.size > 0;
  }

  /** Ends it in the vault, with its secrets; what is shown of it stays. */
  drop(): void {
    this.number++;
    this.stopTimer();
    this.peers = nobody();
    this.core.vault.endRun();
  }

  cancel(): void {
    // The server learns by it that nobody waits for an offer any more.
    if (!this.tellPeers()) this.provision({ step: 'abort' });
    this.drop();
    this.core.set({ run: null });
  }

  /** Whether another way in may begin: not while somebody is on the other side already. */
  makeWay(): boolean {
    const { live } = this;
    if (!live) return true;
    if (live.role !== 'newcomer' || live.phase !== 'showing' || live.offered) return false;
    this.cancel();
    return true;
  }
}
