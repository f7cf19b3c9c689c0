// Takes devices off the account's secret chats, this one too, and starts them fresh. What became of a change is
// read from the list of devices and not from the server's answer, which may be lost or untrue.
import type { OwnIdentity } from './identity';
import type { KeyRing } from './keyRing';
import type { OwnRoster } from './ownRoster';
import { type Login, refusalOf, type SyncCore } from './syncCore';
import { certifiedView } from './syncState';

export type StartFreshResult =
  { readonly ok: true; readonly landsAt?: number } | { readonly ok: false; readonly refused: string };

export class OwnDevices {
  /** The person no longer wants to shut out what was reported as lost. */
  private isTakenBack = false;

  constructor(
    private readonly core: SyncCore,
    private readonly own: OwnRoster,
    private readonly identity: OwnIdentity,
    private readonly ring: KeyRing,
  ) {}

  remove(sdId: string): Promise<string> {
    const { core } = this;
    return core.act('unanswered', async (login) => {
      if (!(await this.identity.prepareChange(login))) return 'unanswered';
      if (this.own.lists(sdId) === false) return 'ok';
      const next = await core.still(login, core.host.removeDevice(login.userId, sdId));
      if (!next) return 'declined';
      const answer = await this.own.publish(login, next);
      await core.still(login, this.own.sync());
      if (this.own.lists(sdId) === false) return 'ok';
      return answer.ok ? 'unanswered' : refusalOf(answer);
    });
  }

  /** Gives the account a new identity, which only the other devices learn. */
  lostOrStolen(sdIds: readonly string[]): Promise<string> {
    const { core } = this;
    return core.act('unanswered', async (login) => {
      if (!(await this.identity.prepareChange(login))) return 'unanswered';
      const before = certifiedView(core.state.vault)?.aikPub ?? null;
      if (before && sdIds.length > 0 && sdIds.every((sdId) => this.own.lists(sdId) === false)) return 'ok';
      const { userId, sessionId, nonce } = login;
      const made = await core.still(login, core.host.lostOrStolen(userId, sessionId, nonce, sdIds));
      if (!made) return 'declined';
      const { roster, sig, claimSig, link, keys, keptSdIds, revokeSdIds } = made;
      const frame = {
        type: 'secret-identity-reset',
        ...{ roster, sig, claimSig, link, keys, keptSdIds, revokeSdIds },
      };
      const answer = await core.still(login, core.write(login, 'reset', frame));
      const heard = answer.ok ? { ok: false, refused: 'unanswered' } : answer;
      const outcome = await this.identity.settlePending(login, heard, before);
      if (outcome === 'ok') this.ring.schedule();
      return outcome;
    });
  }

  /**
   * What was lost on the way goes out again. The person has decided already, and is asked once more only if other
   * devices would be kept now.
   */
  async reportAgain({ userId }: Login): Promise<void> {
    if (this.isTakenBack) return;
    const lost = await this.core.host.heldLost(userId);
    if (lost.length > 0) this.isTakenBack = (await this.lostOrStolen(lost)) === 'declined';
  }

  reset(): void {
    this.isTakenBack = false;
  }

  /**
   * Takes this device out and deletes its keys. Once the person has agreed, nothing holds that up: without a
   * connection the other devices still list it.
   */
  async leave(): Promise<string> {
    const { core } = this;
    const { login } = core;
    if (!login) return 'unanswered';
    const { host } = core;
    const { userId } = login;
    // Somebody else may have signed in while a question was open.
    const isSameUser = () => core.login?.userId === userId;
    const isOnline = core.state.enabled && core.state.ownSettled;
    if (isOnline) await this.own.sync();
    const view = await host.state(userId).catch(() => core.state.vault);
    if (!isSameUser()) return 'unanswered';
    if (view?.kind !== 'certified') {
      await host.wipe(userId);
      return (await this.showVault(userId)) === 'none' ? 'ok' : 'declined';
    }
    if (isOnline && core.isLive(login)) await this.own.flushHeld(login).catch(() => {});
    const next = await host.removeSelf(userId);
    if (next === null) return 'declined';
    if (!isSameUser()) return 'unanswered';
    let outcome = 'unanswered';
    if (next === 'local') outcome = 'ok';
    else if (core.isLive(login) && core.state.enabled) {
      const answer = await this.own.publish(login, next).catch(() => null);
      if (answer) outcome = answer.ok ? 'ok' : refusalOf(answer);
    }
    await host.wipe(userId);
    await this.showVault(userId);
    return outcome;
  }

  private async showVault(userId: string): Promise<string | null> {
    const { core } = this;
    const view = await core.host.state(userId).catch(() => null);
    if (view && core.login?.userId === userId) core.showVault(view);
    return view?.kind ?? null;
  }

  async startFresh(): Promise<StartFreshResult> {
    const { core } = this;
    const moved = { ok: false, refused: 'unanswered' } as const;
    return core.act(moved, async (login): Promise<StartFreshResult> => {
      const { label, platform } = core.parts.device();
      await core.still(login, this.own.sync());
      const before = certifiedView(core.state.vault)?.aikPub ?? null;
      const { userId, sessionId, nonce } = login;
      const made = await core.still(
        login,
        core.host.resetIdentity(userId, sessionId, nonce, label, platform),
      );
      if (!made) return { ok: false, refused: 'declined' };
      const { roster, sig, claimSig, link } = made;
      const frame = { type: 'secret-identity-reset', roster, sig, claimSig, ...(link && { link }) };
      const answer = await core.still(login, core.write(login, 'reset', frame));
      this.identity.requestStatus();
      if (answer.ok && answer.landsAt !== undefined) return { ok: true, landsAt: answer.landsAt };
      if (answer.ok) {
        await core.still(login, this.own.sync());
        return { ok: true };
      }
      const outcome = await this.identity.settlePending(login, answer, before);
      return outcome === 'ok' ? { ok: true } : { ok: false, refused: outcome };
    });
  }
}
