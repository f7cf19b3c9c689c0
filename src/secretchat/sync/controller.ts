// The identity side of the secret chats: which devices may read them, whose devices friends' devices are, and
// everything that the person can do about either. It holds no key; the vault does.

import type { SecretDeviceLink } from '../../e2e/devices/linkQr';
import type { AppState } from '../../platform/appState';
import type { Cancel } from '../../platform/clock';
import { batch } from '../../state/signal';
import type { Readable } from '../../state/store';
import type { SecretFrame, SecretFrames } from '../frames';
import { VaultAlerts } from './alerts';
import { Approving } from './approving';
import { Contacts } from './contacts';
import { FreshStart } from './freshStart';
import { HiddenKeys } from './hiddenKeys';
import { OwnIdentity } from './identity';
import { Joining } from './joining';
import { OtherDevices } from './otherDevices';
import { OwnDevices } from './ownDevices';
import { OwnRoster, type OwnWalk } from './ownRoster';
import { Recovery, type RestoreInput, type SecretRestoreResult } from './recovery';
import { Vetoes } from './resets';
import { RosterPages } from './rosterPages';
import { Run } from './run';
import type { Login, SyncCore } from './syncCore';
import { NO_SECRETS, type SecretSyncState } from './syncState';

const RETRY_MS = 5000;
const RETRY_MAX_MS = 60_000;

interface SignedIn {
  readonly userId: string;
  readonly sessionId: string | null;
  readonly nonce: string | null;
  readonly enabled: boolean;
  readonly v2: boolean;
}

type Handlers = { readonly [T in keyof SecretFrames]?: (frame: SecretFrames[T]) => void };

/** Connects the parts of the identity side. Screens use the parts directly. */
export class SecretSyncController implements Readable<SecretSyncState> {
  private readonly pages: RosterPages;
  readonly alerts: VaultAlerts;
  readonly own: OwnRoster;
  readonly contacts: Contacts;
  readonly hiddenKeys: HiddenKeys;
  readonly identity: OwnIdentity;
  readonly recovery: Recovery;
  readonly ownDevices: OwnDevices;
  readonly vetoes: Vetoes;
  readonly freshStart: FreshStart;
  private readonly run: Run;
  readonly approving: Approving;
  readonly joining: Joining;
  readonly others: OtherDevices;
  private readonly handlers: Handlers;
  private readonly stopWatching: () => void;
  /** The timer that tries `settle` again after it failed. */
  private retry: { readonly login: Login; readonly stop: Cancel } | null = null;

  readonly get = (): SecretSyncState => this.core.state;
  readonly subscribe: Readable<SecretSyncState>['subscribe'];

  constructor(
    private readonly core: SyncCore,
    appState: Pick<AppState, 'onChange'>,
  ) {
    this.subscribe = core.store.subscribe;
    this.pages = new RosterPages(core);
    this.alerts = new VaultAlerts(core);
    this.own = new OwnRoster(core, this.pages, { walked: (login, walk) => this.walked(login, walk) });
    this.contacts = new Contacts(core, this.pages);
    this.hiddenKeys = new HiddenKeys(core, this.own, this.alerts);
    this.identity = new OwnIdentity(core, this.own, this.hiddenKeys);
    this.recovery = new Recovery(core, this.own, this.pages, this.identity, this.hiddenKeys, this.alerts);
    this.ownDevices = new OwnDevices(core, this.own, this.identity, this.hiddenKeys);
    this.vetoes = new Vetoes(core.parts);
    this.freshStart = new FreshStart(core, this.own, this.vetoes);
    this.run = new Run(core);
    this.approving = new Approving(core, this.run, this.own, this.identity, this.freshStart);
    this.joining = new Joining(core, this.run, this.own, () => this.recovery.isRestoring);
    this.others = new OtherDevices(core, this.alerts, this.approving.approved);
    this.handlers = this.frameHandlers();
    this.stopWatching = appState.onChange((phase) => {
      if (phase === 'active') this.retryNow();
    });
  }

  get state(): SecretSyncState {
    return this.core.state;
  }

  get vault() {
    return this.core.vault;
  }

  /** Sets the function that asks the person for the vault; null removes it. */
  get setConfirm() {
    return this.core.parts.setConfirm;
  }

  /** The app must not restart while a device is being let in, or a recovery key is being written down or used. */
  get isAtWork(): boolean {
    return this.run.live !== null || this.recovery.isUnderWay;
  }

  // The connection.

  signedIn({ userId, sessionId, nonce, enabled, v2 }: SignedIn): void {
    const { core } = this;
    batch(() => {
      // Responses to requests on the old connection will not come any more.
      if (this.run.live) this.run.fail('reconnected');
      this.endWaiting();
      core.login = { userId, sessionId, nonce };
      core.set({ enabled, v2Switch: enabled && v2, claimed: false, ownSettled: false, settingUp: false });
      this.contacts.startAnew();
    });
    if (enabled && sessionId && nonce) this.connect();
    else this.showOffline();
    void this.vetoes.resume();
  }

  featuresChanged({ nonce, enabled, v2 }: Pick<SignedIn, 'nonce' | 'enabled' | 'v2'>): void {
    const { core } = this;
    const { login } = core;
    if (!login) return;
    if (nonce) login.nonce = nonce;
    const before = core.state;
    if (before.enabled && !enabled && this.run.live) this.run.fail('aborted');
    core.set({ enabled, v2Switch: enabled && v2 });
    if (enabled && !before.enabled && login.sessionId && login.nonce) this.connect();
    else if (enabled && v2 && !before.v2Switch) void this.identity.upgrade();
  }

  private endWaiting(): void {
    this.retry?.stop();
    this.retry = null;
    this.core.login = null;
    this.pages.startAnew();
    this.core.replies.end();
  }

  reset(): void {
    const { core } = this;
    // Wipes the secrets of a run and of a recovery key on the screen.
    this.run.drop();
    this.recovery.cancel();
    this.endWaiting();
    this.others.reset();
    this.ownDevices.reset();
    this.approving.approved.clear();
    core.store.set({ ...NO_SECRETS, alertsRevision: core.state.alertsRevision });
  }

  dispose(): void {
    this.reset();
    this.stopWatching();
  }

  private connect(tries = 1): void {
    const { core } = this;
    const { login } = core;
    if (login) {
      void this.settle(login).then((settled) => {
        if (settled || !core.isLive(login)) return;
        const delay = Math.min(RETRY_MS * tries, RETRY_MAX_MS);
        const stop = core.clock.setTimer(delay, () => core.isLive(login) && this.connect(tries + 1));
        this.retry = { login, stop };
      });
    }
  }

  private retryNow(): void {
    const { retry, core } = this;
    if (!retry || !core.isLive(retry.login)) return;
    retry.stop();
    this.retry = null;
    this.connect();
  }

  /** Brings this device's view of the account up to date; false when that has to be tried again. */
  private async settle(login: Login): Promise<boolean> {
    const { core, identity, own } = this;
    try {
      await core.readVault(login);
      identity.requestStatus();
      const isSynced = await core.still(login, own.sync());
      // Messages come only to a device that has claimed itself, whether the server shows the roster or not.
      if (!isSynced) await identity.claim(login);
      await this.others.refreshAdded(login);
      await this.alerts.refresh();
      if (!isSynced) return false;
      this.joining.confirmAgain();
      await this.recovery.tellFate(login);
      // Sends again what the last connection may have lost.
      await core.still(login, this.ownDevices.finish(login));
      core.set({ ownSettled: true, ...this.alerts.next() });
      void identity.upgrade();
      this.hiddenKeys.schedule();
      return true;
    } catch (error) {
      core.vaultFailed(login, error);
      return false;
    }
  }

  /** Shows what the vault knows by itself, even when the server offers no secret chats. */
  private showOffline(): void {
    const { core } = this;
    void core.inBackground(core.login, async (login) => {
      if (!login.sessionId) return;
      await core.readVault(login);
      await this.others.refreshAdded(login);
    });
  }

  private async walked(login: Login, walk: OwnWalk): Promise<void> {
    const { core, run } = this;
    const { state } = walk;
    const phase = run.current?.role === 'newcomer' && run.current.phase;
    // Also after the run was given up: the roster that lists this device may have been on its way.
    if ((phase === 'listing' || phase === 'failed') && state.kind === 'certified') {
      run.change({ phase: 'approved' });
      // The approval brought only the newest hidden key; fetch the older ones.
      this.hiddenKeys.schedule();
    } else if (phase === 'listing' && walk.decertified) run.fail('not-listed');
    this.others.walked(walk);
    void this.others.refreshAdded(login);
    if (walk.isNewIdentity) {
      this.identity.renewed();
      // By the time the new status comes, this phone may be offline for days.
      this.freshStart.stopNeedless();
    }
    this.fetchMissingKeys(login);
    // Not before the walk: a connection can claim only one device, and the walk may give this one new keys.
    await core.inBackground(login, () => this.identity.claim(login));
  }

  /** The server delivers keys only to a device that has claimed itself. */
  private fetchMissingKeys(login: Login): void {
    const { vault, claimed } = this.core.state;
    const lacksKeys =
      vault?.kind === 'device' ? vault.awaitingKey : vault?.kind === 'certified' && vault.lacksAnchor;
    if (lacksKeys && claimed) void this.hiddenKeys.askForSeals(login);
  }

  // Frames.

  handle(frame: SecretFrame): void {
    batch(() => {
      this.run.expire();
      (this.handlers[frame.type] as ((frame: SecretFrame) => void) | undefined)?.(frame);
      this.core.replies.offer(frame);
    });
  }

  private frameHandlers(): Handlers {
    const { core, own, hiddenKeys, identity } = this;
    return {
      'secret-status': (status) => {
        this.freshStart.heard(status);
        void (status.hasIdentity ? identity.upgrade() : identity.setUpSilently());
      },
      'secret-claimed': ({ refused }) => {
        if (refused === 'already') return;
        core.set({ claimed: !refused });
        if (!core.login) return;
        if (refused) identity.claimLater(core.login);
        else this.fetchMissingKeys(core.login);
      },
      'secret-roster-changed': ({ userId, aikPub, epoch }) => {
        if (userId === core.login?.userId) void own.sync({ aikPub, epoch });
      },
      'secret-notice': ({ notice, at }) => {
        core.notice({ notice, at });
        const isFirst = notice.kind === 'identity-created';
        if (isFirst || notice.kind.startsWith('reset-')) identity.requestStatus();
        if (!isFirst) void own.sync();
        if (notice.kind === 'hk-bundle' || notice.kind === 'hk-retained') hiddenKeys.schedule();
        if (notice.kind === 'seal-requested' && notice.sdId) hiddenKeys.sealFor(notice.sdId);
      },
      'secret-key-seals': ({ seals }) => void this.sealsCame(seals),
      'secret-hk-retained': () => {
        if (!hiddenKeys.isWalking) hiddenKeys.schedule();
      },
      'secret-device-waiting': (frame) => this.others.heardWaiting(frame),
      'secret-pair-redeemed': (frame) => this.approving.redeemed(frame),
      'secret-provision': (frame) => void this.provisioned(frame),
    };
  }

  /** With the account's new key, this device may decide about the others again. */
  private async sealsCame(seals: unknown): Promise<void> {
    await this.hiddenKeys.takeSeals(seals);
    if (this.core.login) await this.others.refreshAdded(this.core.login);
  }

  private async provisioned(frame: SecretFrames['secret-provision']): Promise<void> {
    const { core, run, approving, joining } = this;
    const { login } = core;
    const { live, number, peers } = run;
    const { step, fromSession, fromSdId } = frame;
    if (!login) return;
    if (!live) {
      // The run to which this frame belongs is over here.
      if (step === 'hello' || step === 'confirm') run.provision({ step: 'abort', toSession: fromSession });
      if (step === 'abort') void joining.givenUp(fromSession);
      return;
    }
    try {
      if (step === 'abort') {
        const isPeer =
          peers.session === fromSession ||
          peers.offers.has(fromSession) ||
          (fromSdId !== undefined && fromSdId === peers.approverSdId);
        if (isPeer && live.phase !== 'publishing') run.fail('aborted');
      } else if (live.role === 'approver') {
        if (step === 'hello') await approving.hello(login, frame);
        if (step === 'confirm') await approving.confirm(login, frame);
      } else {
        if (step === 'offer') await joining.offer(login, frame);
        if (step === 'key') await joining.key(login, frame);
      }
    } catch {
      if (!core.isLive(login) || run.number !== number || !run.live) return;
      // A bad offer does not end the run, as the next one may be good.
      if (step === 'offer') run.expire();
      else run.fail('failed');
    }
  }

  // Actions that take more than one part.

  async restore(input: RestoreInput): Promise<SecretRestoreResult> {
    if (!this.recovery.isRestoring && !this.run.makeWay()) return { kind: 'code', reason: 'state' };
    return this.recovery.restore(input, async () => {
      if (this.run.live) this.run.cancel();
    });
  }

  /** `keep`: the keys stay on this device for the next sign-in. False when the person changed their mind. */
  async signOut(keep: boolean): Promise<boolean> {
    return keep || (await this.ownDevices.leave()) !== 'declined';
  }

  /** Stops a reset because the person asks for it. True when the server has done so. */
  async veto(resetId: string, landsAt: number): Promise<boolean> {
    const { login } = this.core;
    if (!login) return false;
    const stopped = await this.vetoes.veto(login.userId, resetId, landsAt);
    if (this.core.isLive(login)) this.identity.requestStatus();
    return stopped;
  }

  /** With `link`, cancels only the run that made that link. */
  cancelRun(link?: Pick<SecretDeviceLink, 's'>): void {
    const { current } = this.run;
    const isMeant = !link || (current?.role === 'approver' && current.link?.s === link.s);
    if (isMeant && current) this.run.cancel();
  }
}
