// A fresh start that takes effect only after days, as no device vouched for it.
import type { PendingResetStatus, SecretStatus } from '../frames';
import type { OwnRoster } from './ownRoster';
import type { Vetoes } from './resets';
import type { Login, SyncCore } from './syncCore';
import { certifiedView } from './syncState';

/**
 * The fresh start that this phone has asked for. It waits until it is in force, or until somebody has stopped it and the
 * person has read that. All the while the vault keeps it, so that the app may end at any time.
 */
export class FreshStart {
  constructor(
    private readonly core: SyncCore,
    private readonly own: OwnRoster,
    private readonly vetoes: Vetoes,
  ) {}

  private get landsAt(): number | undefined {
    const { vault } = this.core.state;
    return vault && vault.kind !== 'none' ? vault.freshStartAt : undefined;
  }

  /** The server has said which fresh start waits, whoever asked for it. */
  heard(status: SecretStatus): void {
    const { core, landsAt } = this;
    const waiting = status.pendingReset;
    const mine = !!waiting && this.isMine(waiting);
    core.set({ status: waiting ? { ...status, pendingReset: { ...waiting, mine } } : status });
    if (waiting) {
      const notice = { kind: 'reset-requested', resetId: waiting.resetId, landsAt: waiting.landsAt } as const;
      core.notice({ notice, at: core.clock.now(), ...(mine && { mine }) });
    }
    if (mine) {
      if (waiting.landsAt !== landsAt) this.note(waiting.landsAt);
      this.stopNeedless();
    } else if (landsAt !== undefined) {
      void core.inBackground(core.login, (login) => this.findOut(login, landsAt));
    } else if (!waiting && this.hasAsked) void core.inBackground(core.login, (login) => this.giveUp(login));
  }

  private get hasAsked(): boolean {
    const { vault } = this.core.state;
    return vault?.kind === 'device' && vault.pendingReset;
  }

  /** The request never arrived. Otherwise, somebody else's later one would pass for it. */
  private async giveUp(login: Login): Promise<void> {
    const { core } = this;
    if (!(await core.still(login, this.own.sync())) || !this.hasAsked) return;
    await core.still(login, core.vault.discardPending(login.userId));
    await core.readVault(login);
  }

  /** After another sign-in, the server no longer knows that this phone asked for it. */
  private isMine({ mine, landsAt }: PendingResetStatus): boolean {
    if (mine) return true;
    if (this.landsAt !== undefined) return this.landsAt === landsAt;
    // The app ended before it heard when the fresh start takes effect, or was an older version that didn't store that.
    return this.hasAsked;
  }

  private note(landsAt: number | null): void {
    const { core } = this;
    void core.inBackground(core.login, async (login) => {
      await core.vault.noteFreshStart(login.userId, landsAt);
      await core.readVault(login);
    });
  }

  /** It no longer waits: either the newest roster shows that it is in force, or it was stopped. */
  private async findOut(login: Login, landsAt: number): Promise<void> {
    const isSynced = await this.core.still(login, this.own.sync());
    // The person may count on it, as when a stolen phone can read the secret chats.
    if (isSynced && this.landsAt === landsAt) this.core.set({ resetStopped: true });
  }

  dismissStopped(): void {
    this.core.set({ resetStopped: false });
    this.note(null);
  }

  /**
   * Once this phone has got keys, from another device or with the recovery key, the fresh start would only take them away
   * from all devices. That is what the person wants if somebody else made these keys.
   */
  stopNeedless(): void {
    const { status, vault } = this.core.state;
    const certified = certifiedView(vault);
    if (status?.pendingReset?.mine && certified && !certified.disowned) void this.stop();
  }

  /**
   * The person has let another device in, and so goes on with the present keys. They hear of what that stopped, since
   * somebody else may have asked for it.
   */
  async deviceLetIn(): Promise<void> {
    if (await this.stop()) this.core.set({ resetStopped: true });
  }

  private async stop(): Promise<boolean> {
    const { login, state } = this.core;
    const waiting = state.status?.pendingReset;
    if (!login || !waiting) return false;
    return this.vetoes.veto(login.userId, waiting.resetId, waiting.landsAt).catch(() => false);
  }
}
