import type { RecoveryBlobFailure } from '../../e2e/devices/recovery';
import type { RosterAsk } from '../../e2e/roster/rosterTypes';
import type { RestoreBeginResult, RestoreVerdict } from '../vault/types';
import type { VaultAlerts } from './alerts';
import type { HiddenKeys } from './hiddenKeys';
import type { OwnIdentity } from './identity';
import type { OwnRoster } from './ownRoster';
import { type RosterPages, WHOLE_PAGES_MAX } from './rosterPages';
import { type Login, type ReadyLogin, refusalOf, type SyncCore } from './syncCore';
import { certifiedView } from './syncState';

export type RestoreInput = { readonly code: string } | { readonly qr: string };

export type SecretRestoreResult =
  | { readonly kind: 'ok'; readonly stale: boolean }
  | { readonly kind: 'code'; readonly reason: Extract<RestoreBeginResult, { ok: false }>['reason'] }
  | { readonly kind: 'blob'; readonly reason: RecoveryBlobFailure | (string & {}) }
  | { readonly kind: 'walk'; readonly verdict: 'unanswered' | Exclude<RestoreVerdict['kind'], 'ok'> }
  | { readonly kind: 'declined' }
  | { readonly kind: 'refused'; readonly reason: string };

const TRIES = 3;
const refused = (reason: string): SecretRestoreResult => ({ kind: 'refused', reason });

export class Recovery {
  private restoring: Promise<SecretRestoreResult> | null = null;
  /** A new recovery key is on the screen, and not saved yet. */
  private isShown = false;

  constructor(
    private readonly core: SyncCore,
    private readonly own: OwnRoster,
    private readonly pages: RosterPages,
    private readonly identity: OwnIdentity,
    private readonly hiddenKeys: HiddenKeys,
    private readonly alerts: VaultAlerts,
  ) {}

  get isUnderWay(): boolean {
    return this.isRestoring || this.isShown;
  }

  get isRestoring(): boolean {
    return this.restoring !== null;
  }

  /** A new recovery key to write down; it counts only once it is saved. */
  show(): Promise<{ readonly code: string; readonly qr: string } | null> {
    const { core } = this;
    return core.act(null, async (login) => {
      if (!(await this.identity.prepareChange(login))) return null;
      const shown = await core.still(login, core.vault.recoveryBegin(login.userId));
      this.isShown = shown !== null;
      return shown;
    });
  }

  /**
   * "not-saved" only when the key can never be saved any more, as the person then throws the paper away. What became of
   * a "pending" one is told on the next connection.
   */
  async save(): Promise<'saved' | 'not-saved' | 'pending'> {
    const { core } = this;
    const asked = core.need();
    let isSigned = false;
    try {
      await this.identity.flushHeld(asked);
      const next = await core.vault.recoverySave(asked.userId);
      if (!next) return 'not-saved';
      isSigned = true;
      if (!core.isLive(asked)) return 'pending';
      const answer = await this.own.publish(asked, next);
      if (!(await core.still(asked, this.own.sync()))) return 'pending';
      if (await core.still(asked, core.vault.recoverySaved(asked.userId))) return 'saved';
      if (answer.ok || answer.refused === 'unanswered') return 'pending';
      await core.vault.recoveryFateRead(asked.userId);
      return 'not-saved';
    } catch (error) {
      core.vaultFailed(asked, error);
      return isSigned ? 'pending' : 'not-saved';
    } finally {
      this.isShown = false;
      core.vault.recoveryEnd(asked.userId);
      void this.alerts.refresh();
    }
  }

  cancel(): void {
    this.isShown = false;
    const { login, vault } = this.core;
    if (login) vault.recoveryEnd(login.userId);
  }

  /** Shows what became of the last recovery key, unless the person knows already. */
  async tellFate(login: Login): Promise<void> {
    const { core } = this;
    const recoveryFate = await core.still(login, core.vault.recoveryFate(login.userId));
    if (recoveryFate) core.set({ recoveryFate });
  }

  /** The person has read what became of the recovery key. */
  dismissFate(): void {
    const { core } = this;
    core.set({ recoveryFate: null });
    void core.inBackground(core.login, ({ userId }) => core.vault.recoveryFateRead(userId));
  }

  remove(): Promise<string> {
    const { core } = this;
    return core.act('unanswered', async (login) => {
      if (!(await this.identity.prepareChange(login))) return 'unanswered';
      const epoch = certifiedView(core.state.vault)?.epoch ?? 0;
      const next = await core.still(login, core.vault.recoveryRemove(login.userId));
      if (!next) return 'declined';
      const answer = await this.own.publish(login, next);
      const synced = await core.still(login, this.own.sync());
      void this.alerts.refresh();
      if (!answer.ok) return refusalOf(answer);
      return synced && (certifiedView(core.state.vault)?.epoch ?? 0) > epoch ? 'ok' : 'unanswered';
    });
  }

  /** Brings the secret chats back with the recovery key; one restore at a time. */
  restore(input: RestoreInput, cancelRun: () => Promise<void>): Promise<SecretRestoreResult> {
    this.restoring ??= this.run(input, cancelRun).finally(() => {
      this.restoring = null;
    });
    return this.restoring;
  }

  private async run(input: RestoreInput, cancelRun: () => Promise<void>): Promise<SecretRestoreResult> {
    const { core } = this;
    const login = core.need();
    const { userId } = login;
    try {
      const { label, platform } = core.parts.device();
      const begun = await core.still(login, core.vault.restoreBegin(userId, input, label, platform));
      if (!begun.ok) return { kind: 'code', reason: begun.reason };
      await cancelRun();
      for (let tries = 1; tries <= TRIES; tries++) {
        const result = await this.attempt(login, tries === 1);
        if (result) return result;
      }
      return refused('stale');
    } catch (error) {
      core.vaultFailed(login, error);
      return refused('unanswered');
    } finally {
      // Whatever happened, the recovery key doesn't stay in memory.
      core.vault.restoreEnd(userId);
    }
  }

  /** Null when another device has changed the account meanwhile, so that the restore must be tried again. */
  private async attempt(login: ReadyLogin, isFirst: boolean): Promise<SecretRestoreResult | null> {
    const { core } = this;
    const { vault } = core;
    const { userId } = login;
    const kept = await core.ask(login, { type: 'secret-recovery-req' }, ['secret-recovery']);
    if (!kept) return { kind: 'walk', verdict: 'unanswered' };
    if (kept.refused) return { kind: 'blob', reason: kept.refused };
    const opened = await core.still(login, vault.restoreBlob(userId, kept.blob, kept.updatedAt));
    if (!opened.ok) return { kind: 'blob', reason: opened.reason };
    const verdict = await this.pages.inTurn(userId, () => this.walk(login, opened.ask));
    const isSound = verdict?.kind === 'ok' && !verdict.stale;
    // Another device may have changed the account between the two responses. Then there is a newer blob.
    if (verdict && !isSound && isFirst) return null;
    if (verdict?.kind !== 'ok') return { kind: 'walk', verdict: verdict?.kind ?? 'unanswered' };

    let step = await core.still(login, vault.restoreKeychainStep(userId, { begin: true }));
    while ('ask' in step) {
      const answer = await this.hiddenKeys.answer(login, step.ask);
      step = await core.still(login, vault.restoreKeychainStep(userId, { answer }));
    }
    const { blobUpdatedAt, stale } = verdict;
    const oldClaims = (core.state.status?.devices ?? [])
      // A device that stays connected claims only once, so an old claim doesn't mean that it is out of use.
      .filter((device) => !device.online && device.lastClaimAt < (blobUpdatedAt ?? 0))
      .map(({ sdId }) => sdId);
    // Not during a walk, as this replaces the pin from which that goes on. While the person is asked, no walk could go
    // on anyway: the vault takes one step at a time.
    const made = await core.still(
      login,
      this.pages.inTurn(userId, () => vault.restorePublish(userId, login, oldClaims)),
    );
    if (!made) return { kind: 'declined' };
    const { roster, sig, claimSig, recAuthSig, keys, blob, revokeSdIds, link } = made;
    const frame = {
      type: 'secret-recovery-restore' as const,
      roster,
      sig,
      claimSig,
      recAuthSig,
      keys,
      blob,
      ...(revokeSdIds.length > 0 && { revokeSdIds }),
      ...(link && { link }),
    };
    const answer = await core.still(login, core.write(login, 'restore', frame));
    const synced = await core.still(login, this.own.sync());
    if (certifiedView(core.state.vault)) {
      core.set({ claimed: true });
      this.hiddenKeys.schedule();
      return { kind: 'ok', stale };
    }
    if (answer.ok || answer.refused === 'unanswered') return refused('unanswered');
    if (!synced) return refused(refusalOf(answer));
    await core.still(login, vault.restoreRefused(userId, refusalOf(answer)));
    return answer.refused === 'stale' ? null : refused(refusalOf(answer));
  }

  private async walk(login: Login, from: RosterAsk): Promise<RestoreVerdict | null> {
    let ask = from;
    for (let count = 0; count < WHOLE_PAGES_MAX; count++) {
      const answer = await this.pages.ask(login, login.userId, ask);
      if (!answer || 'refused' in answer) return null;
      const step = await this.core.still(login, this.core.vault.restorePage(login.userId, answer.page));
      if ('verdict' in step) return step.verdict;
      ask = step.ask;
    }
    return null;
  }
}
