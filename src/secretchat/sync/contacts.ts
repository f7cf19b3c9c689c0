// Friends' identities as far as they are known. One walk at a time fetches a friend's rosters; whoever asks meanwhile
// shares its outcome.
import type { RosterAsk, RosterPin } from '../../e2e/roster/rosterTypes';
import { pause } from '../../platform/clock';
import { withoutKey } from '../../vocabulary/maps';
import type { ScanVerdict } from '../vault/types';
import { PAGES_MAX, type RosterAnswer, type RosterPages, WHOLE_PAGES_MAX } from './rosterPages';
import type { Login, SyncCore } from './syncCore';
import { contactView, type SecretContactView } from './syncState';

/** How often a phone looks, after a restore, whether older messages have told a friend's identity. */
const SEED_CHECK_MS = 250;

interface Fetching {
  readonly login: Login;
  readonly done: Promise<boolean>;
}

export class Contacts {
  private readonly fetching = new Map<string, Fetching>();

  constructor(
    private readonly core: SyncCore,
    private readonly pages: RosterPages,
  ) {}

  show(contactId: string, view: SecretContactView): void {
    this.core.set({ contacts: new Map(this.core.state.contacts).set(contactId, view) });
  }

  /**
   * True when the friend's rosters were walked to their end and can be trusted. `anew`: a walk that is running may have
   * begun too early for news that the caller has, so another one follows.
   */
  fetch(contactId: string, { anew } = { anew: false }): Promise<boolean> {
    const { login, state } = this.core;
    if (!login || !state.enabled) return Promise.resolve(false);
    const running = this.fetching.get(contactId);
    if (running?.login === login) {
      return anew ? running.done.then(() => this.fetch(contactId)) : running.done;
    }
    const done = this.fetchAnew(login, contactId).finally(() => {
      if (this.fetching.get(contactId)?.done === done) this.fetching.delete(contactId);
    });
    this.fetching.set(contactId, { login, done });
    return done;
  }

  private async fetchAnew(login: Login, contactId: string): Promise<boolean> {
    const { core } = this;
    const { vault } = core;
    const { userId } = login;
    try {
      if (!core.state.vault) await core.readVault(login);
      return await this.pages.inTurn(contactId, async () => {
        let pin = await core.still(login, vault.pin(userId, contactId));
        let head = pin?.tampered ? null : await core.still(login, vault.contactHead(userId, contactId));
        // After a restore, older messages may still tell with which identity the walk has to begin.
        while (!pin && !head && (await core.still(login, vault.restoreSeedContext(userId)))) {
          await core.still(login, pause(core.clock, SEED_CHECK_MS));
          head = await core.still(login, vault.contactHead(userId, contactId));
        }
        // A phone without keys can't judge an identity. It asks again once it is let in.
        if (core.state.vault?.kind === 'none') return false;
        this.show(contactId, { state: 'loading', pin });
        let ask: RosterAsk = head
          ? { aikPub: head.aikPub, ...(head.epoch && { sinceEpoch: head.epoch }) }
          : {};
        for (let count = 0; count < PAGES_MAX; count++) {
          const answer: RosterAnswer = await this.pages.ask(login, contactId, ask);
          if (answer && 'refused' in answer) {
            this.show(contactId, { state: 'refused', pin, reason: answer.refused });
            return false;
          }
          if (!answer) break;
          const result = await core.still(login, vault.applyContactPage(userId, contactId, answer.page));
          pin = result.pin;
          // Not only at the end of the walk: while a newer identity waits to be accepted, nothing can be learned.
          if (await this.pages.learnPast(login, contactId)) {
            pin = await core.still(login, vault.pin(userId, contactId));
          }
          if (!result.needMore) {
            // The friend has an identity, which this device may not judge yet.
            if (!pin && answer.page.current) break;
            this.show(contactId, contactView(pin));
            return contactView(pin).state === 'ok';
          }
          this.show(contactId, { state: 'loading', pin });
          ask = result.ask ?? (pin ? { aikPub: pin.aikPub, sinceEpoch: pin.epoch } : {});
        }
        this.settle(contactId, pin);
        return false;
      });
    } catch (error) {
      core.vaultFailed(login, error);
      if (core.isLive(login)) this.settle(contactId);
      return false;
    }
  }

  /** Ends the loading state of friends that were requested on the old connection: no response will come. */
  startAnew(): void {
    for (const contactId of this.core.state.contacts.keys()) this.settle(contactId);
  }

  /** Ends a friend's loading state. Without a response, nobody can say that the friend has no identity. */
  private settle(contactId: string, pin?: RosterPin | null): void {
    const { contacts } = this.core.state;
    const view = contacts.get(contactId);
    if (view?.state !== 'loading') return;
    const known = pin ?? view.pin;
    if (known) this.show(contactId, contactView(known));
    else this.core.set({ contacts: withoutKey(contacts, contactId) });
  }

  /**
   * Walks the friend's rosters from the beginning, and lets the person decide whether to trust them again. Returns
   * "ok", "declined", "unanswered", or the reason for a refusal.
   */
  reverify(contactId: string): Promise<string> {
    const { core } = this;
    return core.act('unanswered', (login) =>
      this.pages.inTurn(contactId, async () => {
        let ask: RosterAsk = {};
        for (let count = 0; count < WHOLE_PAGES_MAX; count++) {
          const answer = await this.pages.ask(login, contactId, ask);
          if (!answer) return 'unanswered';
          if ('refused' in answer) return answer.refused;
          const step = await core.vault.reverifyContact(login.userId, contactId, answer.page);
          if (!step.needMore || !step.aikPub || step.epoch === undefined) {
            this.showDecided(login.userId, contactId, step.pin);
            return step.pin ? 'ok' : (step.refused ?? 'unsound');
          }
          ask = { aikPub: step.aikPub, sinceEpoch: step.epoch };
        }
        return 'unsound';
      }),
    );
  }

  acceptChange(contactId: string): Promise<void> {
    return this.decide(contactId, (userId) => this.core.vault.acceptChange(userId, contactId));
  }

  setVerified(contactId: string, verified: boolean): Promise<void> {
    return this.decide(contactId, (userId) => this.core.vault.setVerified(userId, contactId, verified));
  }

  private decide(contactId: string, decision: (userId: string) => Promise<RosterPin | null>): Promise<void> {
    const { core } = this;
    return core.inBackground(core.login, async ({ userId }) =>
      this.showDecided(userId, contactId, await decision(userId)),
    );
  }

  /**
   * Shows the outcome also when the connection broke while the person was comparing numbers: the vault has stored their
   * answer.
   */
  private showDecided(userId: string, contactId: string, pin: RosterPin | null): void {
    if (!pin || this.core.login?.userId !== userId) return;
    const view = contactView(pin);
    this.show(contactId, view);
    // An identity that the person trusts tells which ones it followed.
    if (view.state === 'ok') void this.fetch(contactId);
  }

  async safetyQr(contactId: string): Promise<string | null> {
    const { login, vault } = this.core;
    return login ? vault.safetyQr(login.userId, contactId).catch(() => null) : null;
  }

  async verifyByScan(contactId: string, scanned: string): Promise<ScanVerdict['result']> {
    const { login, vault } = this.core;
    if (!login) return 'mismatch';
    const { result, pin } = await vault.verifyByScan(login.userId, contactId, scanned);
    this.showDecided(login.userId, contactId, pin);
    return result;
  }
}
