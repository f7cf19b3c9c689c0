// Hidden keys of this account: older ones come in bundles from the server, new ones sealed to this device.
import type { KeychainRequest } from '../../e2e/devices/keychain';
import type { Cancel } from '../../platform/clock';
import type { VaultAlerts } from './alerts';
import type { OwnRoster } from './ownRoster';
import { PAGES_MAX } from './rosterPages';
import type { Login, SyncCore } from './syncCore';
import { certifiedView } from './syncState';

const AGAIN_MS = 60_000;

export class HiddenKeys {
  private readonly listeners = new Set<() => void>();
  private stopTimer: Cancel | null = null;
  /** The keychain walk in progress, and whether another one is wanted after it. */
  private walking: { readonly login: Login; again: boolean } | null = null;
  private sealsAsked: { readonly login: Login; readonly answered: Promise<void> } | null = null;
  private sealsTaken: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly core: SyncCore,
    private readonly own: OwnRoster,
    private readonly alerts: VaultAlerts,
  ) {}

  /** Calls the listener whenever this device can open more messages than before. */
  subscribe(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  get isWalking(): boolean {
    return this.walking !== null && this.walking.login === this.core.login;
  }

  private grew(): void {
    for (const listener of [...this.listeners]) listener();
  }

  schedule(delayMs = 0): void {
    const { login } = this.core;
    if (!login) return;
    if (this.walking?.login === login) {
      this.walking.again = true;
      return;
    }
    this.stopTimer?.();
    this.stopTimer = this.core.clock.setTimer(delayMs, () => {
      if (this.core.isLive(login)) void this.walk(login);
    });
  }

  private async walk(login: Login): Promise<void> {
    const { core } = this;
    const walk = { login, again: false };
    this.walking = walk;
    let outstanding = false;
    await core.inBackground(login, async () => {
      let step = await core.still(login, core.vault.keychainStep(login.userId, { begin: true }));
      while ('ask' in step) {
        const answer = await this.answer(login, step.ask);
        step = await core.still(login, core.vault.keychainStep(login.userId, { answer }));
      }
      if (step.done) {
        outstanding = step.done.outstanding;
        if (step.done.grew) this.grew();
        if (!step.done.holdsHead) void this.askForSeals(login);
      }
      await this.alerts.refresh();
    });
    if (this.walking === walk) this.walking = null;
    if (!core.isLive(login)) return;
    if (walk.again) this.schedule();
    else if (outstanding) this.schedule(AGAIN_MS);
  }

  /** The server's response to one request of a keychain walk. */
  async answer(login: Login, request: KeychainRequest): Promise<unknown> {
    const { core } = this;
    switch (request.kind) {
      case 'retained': {
        const reply = await core.ask(login, { type: 'secret-hk-retained-req' }, ['secret-hk-retained']);
        return reply && { retained: reply.retained, ...('evicted' in reply && { evicted: reply.evicted }) };
      }
      case 'put': {
        // Until this device has claimed itself, the server may take its bundles for those of another one.
        if (!core.state.claimed) return undefined;
        const { hkId, bundle, acks } = request;
        const frame = {
          type: 'secret-hk-bundle-put' as const,
          hkId,
          ...(bundle !== null && { bundle }),
          ...(acks.length > 0 && { openedRetained: acks }),
        };
        await core.ask(login, frame, ['secret-hk-bundle-put-result'], (reply) => reply.hkId === hkId);
        return undefined;
      }
      case 'bundles':
        return this.bundlesOf(login, request.hkId);
    }
  }

  private async bundlesOf(login: Login, hkId: string): Promise<unknown> {
    const bundles: object[] = [];
    let cursor: string | undefined;
    for (let count = 0; count < PAGES_MAX; count++) {
      const reply = await this.core.ask(
        login,
        { type: 'secret-hk-bundles-req', hkId, ...(cursor && { cursor }) },
        ['secret-hk-bundles', 'secret-hk-bundles-refused'],
        (answer) => answer.hkId === hkId,
      );
      if (!reply) return 'retry';
      if (reply.type === 'secret-hk-bundles-refused') {
        return reply.reason === 'disabled' ? 'retry' : reply.reason;
      }
      bundles.push(...reply.bundles);
      cursor = reply.cursor;
      if (!cursor) break;
    }
    return bundles;
  }

  /**
   * Requests the keys that other devices sealed to this one, once for each connection. Resolves when the vault has
   * taken them. If the keys were replaced while this device was being let in, nobody has sealed the new ones for it, so
   * it asks the other devices to.
   */
  askForSeals(login: Login): Promise<void> {
    if (this.sealsAsked?.login === login) return this.sealsAsked.answered;
    const { core } = this;
    const answered = core.inBackground(login, async () => {
      await core.ask(login, { type: 'secret-key-seals-req' }, ['secret-key-seals']);
      await this.sealsTaken;
      const { headHkId, lacksAnchor } = certifiedView(core.state.vault) ?? {};
      const held = (await core.still(login, core.vault.hkContext(login.userId)))?.held ?? [];
      if (headHkId && (lacksAnchor || !held.includes(headHkId))) void this.askDevices();
    });
    this.sealsAsked = { login, answered };
    return answered;
  }

  takeSeals(seals: unknown): Promise<unknown> {
    const { core } = this;
    this.sealsTaken = core.inBackground(core.login, async (login) => {
      // The vault checks the seals against the account's own roster, so that must be up to date.
      await core.still(login, this.own.sync());
      const { added } = await core.still(login, core.vault.openKeySeals(login.userId, seals));
      await core.readVault(login);
      if (added > 0) {
        this.grew();
        this.schedule();
      }
      await this.alerts.refresh();
    });
    return this.sealsTaken;
  }

  /** Seals the newest hidden key for another device of the account that lacks it. */
  sealFor(sdId: string): void {
    const { core } = this;
    void core.inBackground(core.login, async (login) => {
      await core.still(login, this.own.sync());
      const sealed = await core.still(login, core.vault.resealFor(login.userId, sdId));
      if (sealed) core.send({ type: 'secret-key-seal-put', sdId: sealed.sdId, seal: sealed.seal });
    });
  }

  /** Asks the account's other devices for the keys that this one lacks. */
  async askDevices(): Promise<string> {
    const { login, state } = this.core;
    if (!login || !state.enabled) return 'disabled';
    const reply = await this.core
      .ask(login, { type: 'secret-seal-request' }, ['secret-seal-request-result'])
      .catch(() => null);
    return reply?.ok ? 'ok' : (reply?.refused ?? 'unanswered');
  }
}
