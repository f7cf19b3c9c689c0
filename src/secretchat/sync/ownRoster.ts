// Keeps this device's view of the account's own roster up to date, and publishes changes to it.
import type { RosterAsk } from '../../e2e/roster/rosterTypes';
import type { ChainHead, OwnPageResult, RosterPublication } from '../vault/types';
import { PAGES_MAX, type RosterPages } from './rosterPages';
import type { Login, SyncCore, WriteAnswer } from './syncCore';
import { certifiedView } from './syncState';

const REFUSED_AGAIN_MS = 5000;
const TOLD = new Set(['added', 'removed', 'reset', 'tampered']);

/** The results of all pages of one walk together. */
export interface OwnWalk extends Pick<OwnPageResult, 'events' | 'wasCertified' | 'decertified' | 'state'> {
  /** This device speaks for an identity for which it did not speak before the walk. */
  readonly isNewIdentity: boolean;
}

interface OwnRosterHooks {
  /** Called when the account's own chain was walked to its end; `sync` waits for it. */
  walked(login: Login, walk: OwnWalk): Promise<void>;
}

interface Sync {
  readonly login: Login;
  readonly done: Promise<boolean>;
  again: boolean;
  /** The newest head that the server announced during the walk. */
  hint: ChainHead | null;
}

const isNewer = (head: ChainHead, than: ChainHead | null | undefined): boolean =>
  !than || head.aikPub !== than.aikPub || head.epoch > than.epoch;

export class OwnRoster {
  private running: Sync | null = null;

  constructor(
    private readonly core: SyncCore,
    private readonly pages: RosterPages,
    private readonly hooks: OwnRosterHooks,
  ) {}

  /**
   * True when the account's own roster is up to date. Whoever asks during a walk waits for its end, or for that of the
   * next one when the roster may have changed since it began.
   */
  sync(hint?: ChainHead): Promise<boolean> {
    const { login, state } = this.core;
    if (!login || !state.enabled) return Promise.resolve(false);
    const { running } = this;
    if (running?.login === login) {
      running.again = true;
      if (hint && isNewer(hint, running.hint)) running.hint = hint;
      return running.done;
    }
    const started = { login, again: false, hint: null } as unknown as {
      -readonly [K in keyof Sync]: Sync[K];
    };
    this.running = started;
    started.done = this.run(started).finally(() => {
      if (this.running === started) this.running = null;
    });
    return started.done;
  }

  private async run(sync: Sync): Promise<boolean> {
    const { core } = this;
    const { login } = sync;
    try {
      for (;;) {
        const walked = await this.pages.inTurn(login.userId, () => this.walk(login));
        if (walked === null || 'refused' in walked) {
          if (walked && sync.again) {
            core.clock.setTimer(REFUSED_AGAIN_MS, () => core.isLive(login) && void this.sync());
          }
          return false;
        }
        const { again, hint } = sync;
        sync.again = false;
        sync.hint = null;
        if (!again || (hint && !isNewer(hint, walked.head))) return true;
      }
    } catch (error) {
      core.vaultFailed(login, error);
      return false;
    }
  }

  private async walk(login: Login): Promise<{ head?: ChainHead } | { refused: string } | null> {
    const { core } = this;
    const { vault } = core;
    const fromHead = async (): Promise<RosterAsk> => {
      const head = await core.still(login, vault.ownHead(login.userId));
      return head ? { aikPub: head.aikPub, sinceEpoch: head.epoch } : {};
    };
    let ask = await fromHead();
    const aikPub = certifiedView(core.state.vault)?.aikPub;
    let soFar: Pick<OwnWalk, 'events' | 'wasCertified' | 'decertified'> = {
      events: [],
      wasCertified: false,
      decertified: false,
    };
    for (let count = 0; count < PAGES_MAX; count++) {
      const answer = await this.pages.ask(login, login.userId, ask);
      if (!answer || 'refused' in answer) return answer;
      const { page } = answer;
      const result = await core.still(login, vault.applyOwnPage(login.userId, page));
      soFar = {
        events: [...soFar.events, ...result.events],
        wasCertified: soFar.wasCertified || result.wasCertified,
        decertified: soFar.decertified || result.decertified,
      };
      for (const event of result.events) {
        if (TOLD.has(event.kind))
          core.notice({ notice: { kind: 'self-event', event }, at: core.clock.now() });
      }
      core.showVault(result.state);
      if (!result.needMore) {
        await this.pages.learnPast(login, login.userId);
        const { state } = result;
        const isNewIdentity = state.kind === 'certified' && state.aikPub !== aikPub;
        await this.hooks.walked(login, { ...soFar, state, isNewIdentity });
        return page.current ? { head: page.current } : {};
      }
      ask = result.ask ?? (await fromHead());
    }
    return null;
  }

  /** Publishes the account's next roster. When the server refuses it, another one may be signed in its place. */
  async publish(login: Login, { roster, sig, keys, blob }: RosterPublication): Promise<WriteAnswer> {
    const { core } = this;
    const frame = {
      type: 'secret-roster-publish' as const,
      roster,
      sig,
      ...(keys && { keys }),
      ...(blob && { blob }),
    };
    const answer = await core.still(login, core.write(login, 'roster', frame));
    if (!answer.ok && answer.refused !== 'unanswered' && (await core.still(login, this.sync()))) {
      await core.still(login, core.vault.publishRefused(login.userId));
    }
    return answer;
  }

  /** Sends a change that was signed earlier and of which nobody knows whether it has landed. */
  async flushHeld(login: Login): Promise<WriteAnswer | null> {
    const { core } = this;
    const held = await core.still(login, core.vault.heldNext(login.userId));
    if (!held) return null;
    const answer = await this.publish(login, held);
    await core.still(login, this.sync());
    return answer;
  }

  /** Whether the account still lists the device; undefined when this device can't tell. */
  lists(sdId: string): boolean | undefined {
    const { vault } = this.core.state;
    return vault?.kind === 'certified' ? vault.devices.some((device) => device.sdId === sdId) : undefined;
  }
}
