import type { HeadAlert } from '../../e2e/message/headAudit';
import type { SecretAlertKind, SecretNudge } from '../vault/types';
import type { SyncCore } from './syncCore';

/** Alerts for the person to check, and reminders to save a recovery key or add a second device. */
export class VaultAlerts {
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
    return { alertsRevision: this.core.state.alertsRevision + 1 };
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

  /** Stores whether the person changed the keys themselves; without `aikPub`, the answer is about the latest change. */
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
