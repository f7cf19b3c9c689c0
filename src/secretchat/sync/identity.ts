// Sets up the account's identity, proves this device to the server, and prepares changes to the account's own roster.
import { SECRET_UPGRADE_STALE_MS } from '../../e2e/limits';
import type { Cancel } from '../../platform/clock';
import type { HiddenKeys } from './hiddenKeys';
import type { OwnRoster } from './ownRoster';
import { type Login, type ReadyLogin, refusalOf, type SyncCore, type WriteAnswer } from './syncCore';
import { certifiedView, isRunLive } from './syncState';

const CLAIM_AGAIN_MS = 60_000;

export class OwnIdentity {
  private stopTimer: Cancel = () => {};
  private silentTried: Login | null = null;
  private upgradeTried: Login | null = null;

  constructor(
    private readonly core: SyncCore,
    private readonly own: OwnRoster,
    private readonly hiddenKeys: HiddenKeys,
  ) {}

  requestStatus(): void {
    if (this.core.state.enabled) this.core.send({ type: 'secret-status-req' });
  }

  async claim(login: Login): Promise<void> {
    const { core } = this;
    const { userId, sessionId, nonce } = login;
    if (!sessionId || !nonce || core.state.claimed) return;
    const claim = await core.still(login, core.vault.claim(userId, { sessionId, nonce }));
    if (claim) core.send({ type: 'secret-device-claim', sdId: claim.sdId, sig: claim.sig });
  }

  /** The server may have refused the last claim only for a moment, and nothing is sent without one. */
  claimLater(login: Login): void {
    const { core } = this;
    this.stopTimer();
    this.stopTimer = core.clock.setTimer(CLAIM_AGAIN_MS, () => {
      if (core.isLive(login)) void core.inBackground(login, () => this.claim(login));
    });
  }

  /**
   * Every change of the account's own roster begins here: fetches the newest roster, and sends the change that was
   * signed earlier, if any. False when the server does not answer.
   */
  async prepareChange(login: Login): Promise<boolean> {
    if (!(await this.core.still(login, this.own.sync()))) return false;
    await this.flushHeld(login);
    return true;
  }

  /**
   * Sends what the person decided earlier. Requests a missing recovery anchor first: a roster that is signed without it
   * drops the recovery key.
   */
  async flushHeld(login: Login): Promise<WriteAnswer | null> {
    const { core } = this;
    if (certifiedView(core.state.vault)?.lacksAnchor)
      await core.still(login, this.hiddenKeys.askForSeals(login));
    return this.own.flushHeld(login);
  }

  setUp(): Promise<string> {
    return this.core.act('unanswered', (login) => this.create(login, false));
  }

  private async create(login: ReadyLogin, silent: boolean): Promise<string> {
    const { core } = this;
    const made = core.vault.createIdentity(login.userId, login, { ...core.parts.device(), silent });
    const request = await core.still(login, made);
    if (!request) return 'declined';
    core.set({ settingUp: true });
    try {
      const { roster, sig, claimSig } = request;
      const frame = { type: 'secret-identity-publish' as const, roster, sig, claimSig };
      const answer = await core.still(login, core.write(login, 'publish', frame));
      if (!answer.ok) {
        this.requestStatus();
        return await this.settlePending(login, answer);
      }
      await core.still(login, this.own.sync());
      core.set({ claimed: true });
      this.requestStatus();
      return 'ok';
    } finally {
      if (core.isLive(login)) core.set({ settingUp: false });
    }
  }

  /**
   * Finds out what became of an identity that the server refused, or about which no response came. With `aikPub`, no
   * other one will do: somebody may have changed the keys at the same time, even a thief.
   */
  async settlePending(login: Login, answer: WriteAnswer, aikPub?: string): Promise<string> {
    const { core } = this;
    const synced = await core.still(login, this.own.sync());
    const own = certifiedView(core.state.vault);
    if (own && (!aikPub || own.aikPub === aikPub)) return 'ok';
    if (answer.refused !== 'unanswered' && synced) {
      await core.still(login, core.vault.discardPending(login.userId));
      await core.readVault(login);
    }
    return refusalOf(answer);
  }

  /** Sets up secret chats right after a sign-up, when there is nothing to ask the person. */
  async setUpSilently(): Promise<void> {
    const { core } = this;
    const { login, state } = core;
    const { vault } = state;
    const isFresh = vault?.kind === 'none' || (vault?.kind === 'device' && !vault.displaced && !vault.red);
    if (!login || this.silentTried === login || !state.enabled || !isFresh || isRunLive(state.run)) return;
    this.silentTried = login;
    try {
      await this.create(core.need(), true);
    } catch {
      // The person can still set them up by hand.
    }
  }

  /**
   * This device speaks for another identity than before. The status tells whether that can be upgraded, and whether a
   * fresh start still waits that would end it.
   */
  renewed(): void {
    this.upgradeTried = null;
    this.requestStatus();
  }

  /** Upgrades the account's own roster to version 2 as soon as every device in use can read it. */
  async upgrade(): Promise<void> {
    const { core } = this;
    const { login, state } = core;
    const certified = certifiedView(state.vault);
    if (!login || !state.v2Switch || this.upgradeTried === login || !certified) return;
    if (!state.status?.hasIdentity) return this.requestStatus();
    const staleSince = core.clock.now() - SECRET_UPGRADE_STALE_MS;
    if (!state.status.devices.every(({ v2, lastClaimAt }) => v2 || lastClaimAt < staleSince)) return;
    this.upgradeTried = login;
    if (certified.v2) return;
    await core.inBackground(login, async () => {
      if (!(await this.prepareChange(login))) {
        this.upgradeTried = null;
        return;
      }
      const next = await core.still(login, core.vault.upgradeV2(login.userId));
      if (!next) return;
      const { ok } = await this.own.publish(login, next);
      await core.still(login, this.own.sync());
      if (ok) this.hiddenKeys.schedule();
    });
  }
}
