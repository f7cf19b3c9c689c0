// The run by which a device is let into the secret chats; there is one at a time. Holds what the screens show of it,
// when it expires, and whom to tell when it ends.
import { SECRET_PROVISION_TTL_MS } from '../../e2e/limits';
import type { Cancel } from '../../platform/clock';
import type { SyncCore } from './syncCore';
import { type ApproverRun, isRunLive, type NewcomerRun, type SecretRun } from './syncState';

interface Provision {
  readonly step: 'await' | 'offer' | 'hello' | 'key' | 'confirm' | 'abort';
  readonly data?: string;
  readonly toSession?: string;
  readonly toSdId?: string;
  readonly sdId?: string;
}

type Changes = Partial<Omit<ApproverRun, 'role'>> | Partial<Omit<NewcomerRun, 'role'>>;

/** The other side of the run. */
interface Peers {
  /** The other device's session in the present exchange. */
  session: string | null;
  /** Sessions whose offers this device has answered. */
  readonly offers: Set<string>;
  /** The device that made the link or the scanned code. */
  approverSdId: string | null;
  newcomerSdId: string | null;
  /** `redeemer`: the session that used the link or the ticket. `early`: one that said hello before that was known. */
  redeemer: string | null;
  early: string | null;
  ticket: string | null;
  /** This device's confirmation that it holds the keys; kept, as it may get lost when the connection breaks. */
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
  /** Rises whenever a run begins or ends, so that a caller can tell after an `await`. */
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

  /** Starts the timeout for the other side anew; returns when it ends. */
  arm(): number {
    this.stopTimer();
    this.stopTimer = this.core.clock.setTimer(SECRET_PROVISION_TTL_MS + 1000, () => this.expire());
    return this.core.clock.now() + SECRET_PROVISION_TTL_MS;
  }

  /** Changes the run and stops its timeout. */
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

  /** Timers sleep while the app is in the background, so the deadline is also checked at every frame. */
  expire(): void {
    const expiresAt = this.live?.expiresAt;
    if (expiresAt !== undefined && this.core.clock.now() >= expiresAt) this.fail('timed-out');
  }

  /** Ends the run as failed. With the reason "aborted", the other side has ended it and needs no notice. */
  fail(reason?: string): void {
    // A signed roster still goes out and lets the newcomer in, so nobody is told to give up.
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

  /** Ends the run in the vault and wipes its secrets; what the screens show of it stays. */
  drop(): void {
    this.number++;
    this.stopTimer();
    this.peers = nobody();
    this.core.vault.endRun();
  }

  cancel(): void {
    // Tells the server that nobody waits for an offer any more.
    if (!this.tellPeers()) this.provision({ step: 'abort' });
    this.drop();
    this.core.set({ run: null });
  }

  /** Ends the present run so that another way to join can begin; false when another device already takes part in it. */
  makeWay(): boolean {
    const { live } = this;
    if (!live) return true;
    if (live.role !== 'newcomer' || live.phase !== 'showing' || live.offered) return false;
    this.cancel();
    return true;
  }
}
