import type { HeadAlert } from '../../e2e/message/headAudit';
import type { SecretAlertKind, SecretNudge } from '../vault/types';
import type { SyncCore } from './syncCore';

/** What the vault wants the person to check, and its reminders to keep a second way in. */
export class VaultAlerts {
  private revision = 0;
  private asked = 0;

  constructor(private readonly core: SyncCore) {}

  refresh(): Promise<void> {
    const { core } = this;
    const number = ++this.asked;
    return core.inBackground(core.login, async (login) => {
      const [alerts, nudge] = await core.still(
        login,
        Promise.all([core.vault.alerts(login.userId), core.vault.nudge(login.userId)]),
      );
      if (number === this.asked) core.set({ alerts, nudge: nudge?.kind ?? null, ...this.next() });
    });
  }

  next(): { readonly alertsRevision: number } {
    return { alertsRevision: ++this.revision };
  }

  dismissNudge(kind: SecretNudge): Promise<void> {
    return this.change((userId) => this.core.vault.dismissNudge(userId, kind));
  }

  acknowledge(kind: SecretAlertKind, key: string): Promise<void> {
    return this.change((userId) => this.core.vault.ackAlert(userId, kind, key));
  }

  noteHead(kind: HeadAlert, key: string): Promise<void> {
    return this.change((userId) => this.core.vault.noteHeadAlert(userId, kind, key));
  }

  /** Whether it was the person who changed the keys; without `aikPub`, the last time. */
  async answerKeysChanged(yes: boolean, aikPub?: string): Promise<void> {
    const { core } = this;
    const { login } = core;
    if (!login) return;
    await core.vault.answerKeysChanged(login.userId, yes, aikPub);
    await core.inBackground(login, () => core.readVault(login));
    await this.refresh();
  }

  private async change(step: (userId: string) => Promise<void>): Promise<void> {
    await this.core.inBackground(this.core.login, ({ userId }) => step(userId));
    await this.refresh();
  }
}
