// Removes devices from the account's secret chats, this one too, and starts the secret chats fresh. The outcome of a
// change is read from the account's roster and not from the server's response, which may be lost or untrue.
import { type Cancel, pause } from '../../platform/clock';
import type { ListedSecretDevice } from '../vault/types';
import type { HiddenKeys } from './hiddenKeys';
import type { OwnIdentity } from './identity';
import type { OwnRoster } from './ownRoster';
import { type Login, refusalOf, type SyncCore, type WriteAnswer } from './syncCore';
import { certifiedView } from './syncState';

export type StartFreshResult =
  | { readonly ok: true; readonly landsAt?: number }
  /** `aikPub`: the identity that this phone asked for, and may still get. */
  | { readonly ok: false; readonly refused: string; readonly aikPub?: string };

const LEAVE_WAIT_MS = 5000;
const AGAIN_MS = 60_000;
const AGAIN_MAX_MS = 3_600_000;
/** The outcome of a change that is retried without asking the person again. */
const LATER = 'later';
/** Refusals that pass by themselves, so the change is sent again. */
const PASSING = new Set(['unanswered', 'rate-limited', 'stale']);
const isPassing = ({ ok, refused = 'invalid' }: WriteAnswer): boolean => ok || PASSING.has(refused);

export class OwnDevices {
  private again: Cancel = () => {};
  private tries = 0;
  /** The person no longer wants to shut out the devices that they reported as lost. */
  private isTakenBack = false;

  constructor(
    private readonly core: SyncCore,
    private readonly own: OwnRoster,
    private readonly identity: OwnIdentity,
    private readonly hiddenKeys: HiddenKeys,
  ) {}

  remove(sdId: string): Promise<string> {
    const { core } = this;
    return core.act('unanswered', async (login) => {
      if (!(await this.identity.prepareChange(login))) return 'unanswered';
      if (this.own.lists(sdId) === false) return 'ok';
      if (certifiedView(core.state.vault)?.disowned) return 'disowned';
      const next = await core.still(login, core.vault.removeDevice(login.userId, sdId));
      const left = await core.still(login, core.vault.removalsLeft(login.userId));
      if (!left.some((device) => device.sdId === sdId)) {
        // A device that was taken off the account may still ask whether the person has added another one.
        return certifiedView(core.state.vault) ? 'declined' : 'not-claimed';
      }
      this.tryLater(login);
      // Another change is still on its way to the server.
      if (!next) return LATER;
      const answer = await this.own.publish(login, next);
      await core.still(login, this.own.sync());
      if (this.own.lists(sdId) === false) return 'ok';
      if (isPassing(answer)) return LATER;
      // The person is told that the removal was refused, and decides anew.
      await core.still(login, core.vault.giveUpRemovals(login.userId));
      return refusalOf(answer);
    });
  }

  /** Gives the account a new identity, whose key only the kept devices get. */
  lostOrStolen(sdIds: readonly string[]): Promise<string> {
    const { core } = this;
    return core.act('unanswered', async (login) => {
      if (!(await this.identity.prepareChange(login))) return 'unanswered';
      if (sdIds.length > 0 && sdIds.every((sdId) => this.own.lists(sdId) === false)) return 'stale';
      if (certifiedView(core.state.vault)?.disowned) return 'disowned';
      const made = await core.still(login, core.vault.lostOrStolen(login.userId, login, sdIds));
      if (!made) return 'declined';
      const { roster, sig, claimSig, link, keys, keptSdIds, revokeSdIds, aikPub } = made;
      const frame = {
        type: 'secret-identity-reset' as const,
        roster,
        sig,
        claimSig,
        link,
        keys,
        keptSdIds,
        revokeSdIds,
      };
      const answer = await core.still(login, core.write(login, 'reset', frame));
      const heard = isPassing(answer) ? { ok: false, refused: 'unanswered' } : answer;
      const outcome = await this.identity.settlePending(login, heard, aikPub);
      if (outcome === 'ok') this.hiddenKeys.schedule();
      else if (isPassing(answer)) {
        this.tryLater(login);
        return LATER;
      }
      return outcome;
    });
  }

  /**
   * Reports lost devices again when the first report was lost on the way. The person has decided already, and is asked
   * once more only if other devices would be kept now.
   */
  private async reportAgain({ userId }: Login): Promise<void> {
    if (this.isTakenBack) return;
    const { core } = this;
    const lost = await core.vault.heldLost(userId);
    if (lost.length === 0) return;
    const outcome = await this.lostOrStolen(lost);
    this.isTakenBack = outcome === 'declined';
    const isRefused = !['ok', 'declined', 'unanswered', LATER].includes(outcome);
    if (isRefused) {
      const listed = certifiedView(core.state.vault)?.devices ?? [];
      this.tellNotRemoved(listed.filter(({ sdId }) => lost.includes(sdId)));
    }
  }

  /** Tells the person only once about devices that could not be removed, though every connection tries again. */
  private tellNotRemoved(devices: readonly ListedSecretDevice[]): void {
    const { notRemoved } = this.core.state;
    const isTold = devices.every(({ sdId }) => notRemoved.some((told) => told.sdId === sdId));
    if (!isTold || devices.length < notRemoved.length) this.core.set({ notRemoved: devices });
  }

  /** Carries on with what the person decided about their devices, until the account no longer lists them. */
  async finish(login: Login): Promise<void> {
    const { core } = this;
    const answer = await this.identity.flushHeld(login);
    await this.reportAgain(login);
    const left = await core.still(login, core.vault.removalsLeft(login.userId));
    if (left.length === 0) {
      this.tries = 0;
      return;
    }
    const { vault } = core.state;
    const maySign =
      vault?.kind === 'certified' ? !vault.disowned : vault?.kind === 'device' && vault.awaitingKey;
    if (maySign && (!answer || isPassing(answer))) this.tryLater(login);
    else this.tellNotRemoved(left);
  }

  /** Retries later, and waits twice as long each time. */
  private tryLater(login: Login): void {
    const { core } = this;
    this.again();
    const delay = Math.min(AGAIN_MS * 2 ** this.tries++, AGAIN_MAX_MS);
    this.again = core.clock.setTimer(delay, () => {
      if (core.isLive(login)) void core.inBackground(login, () => this.finish(login));
    });
  }

  dismissNotRemoved(): void {
    const { core } = this;
    core.set({ notRemoved: [] });
    void core.inBackground(core.login, ({ userId }) => core.vault.giveUpRemovals(userId));
  }

  reset(): void {
    this.isTakenBack = false;
    this.again();
    this.tries = 0;
  }

  /**
   * Removes this device from the account and deletes its keys. Once the person has agreed, nothing holds that up:
   * without a connection, the account's roster still lists the device.
   */
  async leave(): Promise<string> {
    const { core } = this;
    const { login } = core;
    if (!login) return 'unanswered';
    const { vault } = core;
    const { userId } = login;
    // Another account may have signed in while a question was open.
    const isSameUser = () => core.login?.userId === userId;
    const isReached = core.state.enabled && (await this.isReached());
    const view = await vault.state(userId).catch(() => core.state.vault);
    if (!isSameUser()) return 'unanswered';
    if (view?.kind !== 'certified') {
      await vault.wipe(userId);
      return (await this.showVault(userId)) === 'none' ? 'ok' : 'declined';
    }
    if (isReached && core.isLive(login)) await this.identity.flushHeld(login).catch(() => {});
    const next = await vault.removeSelf(userId);
    if (next === null) return 'declined';
    if (!isSameUser()) return 'unanswered';
    let outcome = 'unanswered';
    if (next === 'local') outcome = 'ok';
    else if (core.state.enabled && core.isLive(login)) {
      const published = this.own.publish(login, next).catch(() => null);
      // A slow server is told, too, but not waited for.
      const answer = isReached && (await published);
      if (answer) outcome = answer.ok ? 'ok' : refusalOf(answer);
    }
    await vault.wipe(userId);
    await this.showVault(userId);
    return outcome;
  }

  /** Whether the server answers soon: the person may be about to hand the phone over. */
  private isReached(): Promise<boolean> {
    return Promise.race([this.own.sync(), pause(this.core.clock, LEAVE_WAIT_MS).then(() => false)]);
  }

  private async showVault(userId: string): Promise<string | null> {
    const { core } = this;
    const view = await core.vault.state(userId).catch(() => null);
    if (view && core.login?.userId === userId) core.showVault(view);
    return view?.kind ?? null;
  }

  async startFresh(): Promise<StartFreshResult> {
    const { core } = this;
    let aikPub: string | undefined;
    const outcome = await core.act('unanswered', async (login): Promise<StartFreshResult | string> => {
      const { label, platform } = core.parts.device();
      await core.still(login, this.own.sync());
      const before = certifiedView(core.state.vault);
      const made = await core.still(login, core.vault.resetIdentity(login.userId, login, label, platform));
      if (!made) return 'declined';
      const { roster, sig, claimSig, link } = made;
      ({ aikPub } = made);
      const frame = { type: 'secret-identity-reset' as const, roster, sig, claimSig };
      let answer = await core.still(login, core.write(login, 'reset', { ...frame, ...(link && { link }) }));
      // A server that was set back to a backup may have an earlier identity than the one that vouches here.
      if (link && !before && answer.refused === 'invalid') {
        answer = await core.still(login, core.write(login, 'reset', frame));
      }
      this.identity.requestStatus();
      if (answer.ok && answer.landsAt !== undefined) return { ok: true, landsAt: answer.landsAt };
      const heard = answer.ok ? { ok: false, refused: 'unanswered' } : answer;
      const settled = await this.identity.settlePending(login, heard, aikPub);
      if (settled !== 'ok') return settled;
      // What the new identity offers is there before the person is told, or it would move the message off the screen.
      await this.identity.upgrade();
      return { ok: true };
    });
    return typeof outcome === 'string' ? { ok: false, refused: outcome, aikPub } : outcome;
  }
}
