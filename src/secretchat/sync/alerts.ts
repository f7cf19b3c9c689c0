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
      const [b2Alerts, nudge] = await core.still(
        login,
        Promise.all([core.host.b2Alerts(login.userId), core.host.nudge(login.userId)]),
      );
      if (number === this.asked) core.set({ b2Alerts, nudge: nudge?.kind ?? null, ...this.next() });
    });
  }

  next(): { readonly alertsRevision: number } {
    return { alertsRevision: ++this.revision };
  }

  dismissNudge(kind: SecretNudge): Promise<void> {
    return this.change((userId) => this.core.host.dismissNudge(userId, kind));
  }

  acknowledge(kind: SecretAlertKind, key: string): Promise<void> {
    return this.change((userId) => this.core.host.ackB2Alert(userId, kind, key));
  }

  noteHead(kind: HeadAlert, key: string): Promise<void> {
    return this.change((userId) => this.core.host.noteHeadAlert(userId, kind, key));
  }

  private async change(step: (userId: string) => Promise<void>): Promise<void> {
    await this.core.inBackground(this.core.login, ({ userId }) => step(userId));
    await this.refresh();
  }
}
