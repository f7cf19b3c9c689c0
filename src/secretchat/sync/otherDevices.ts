// Other devices of the account: those that wait to be let in, and those that were let in elsewhere, about which
// the person is asked once.
import type { SecretFrames } from '../frames';
import type { AddedDevice, SecretVaultView } from '../vault/types';
import type { VaultAlerts } from './alerts';
import type { OwnWalk } from './ownRoster';
import type { Login, SyncCore } from './syncCore';
import { certifiedView } from './syncState';

const ADDED_KEPT = 16;
const WAITING_KEPT = 4;
const SHOWN_MS = 120_000;
const FORGOTTEN_MS = 3_600_000;
const SHOWS_MAX = 2;
const SESSIONS_MAX = 3;

interface Shown {
  readonly at: number;
  readonly shows: number;
  readonly withdrawn?: true;
}

/** Keeps at most `ADDED_KEPT` devices; those that the account still lists go first. */
export function keepAlerts(
  list: readonly AddedDevice[],
  view: SecretVaultView | null,
): readonly AddedDevice[] {
  if (list.length <= ADDED_KEPT) return list;
  const listed = new Set(certifiedView(view)?.devices.map(({ sdId }) => sdId));
  const [first, rest] = [true, false].map((wanted) => list.filter(({ sdId }) => listed.has(sdId) === wanted));
  const kept = new Set([...first!, ...rest!].slice(0, ADDED_KEPT));
  return list.filter((device) => kept.has(device));
}

export class OtherDevices {
  private shown = new Map<string, Shown>();
  private answered = new Set<string>();

  constructor(
    private readonly core: SyncCore,
    private readonly alerts: VaultAlerts,
    /** Devices that were approved on this one. */
    private readonly approved: ReadonlySet<string>,
  ) {}

  reset(): void {
    this.shown = new Map();
    this.answered = new Set();
  }

  heardWaiting({ fromSession, sdId, label, platform, until }: SecretFrames['secret-device-waiting']): void {
    const { core } = this;
    const now = core.clock.now();
    const others = core.state.waiting.filter((device) => device.fromSession !== fromSession);
    const isShown = others.length < core.state.waiting.length;
    if (until === 0) {
      const shown = this.shown.get(fromSession);
      if (shown) this.shown.set(fromSession, { ...shown, withdrawn: true });
      if (isShown) core.set({ waiting: others });
      return;
    }
    if (!certifiedView(core.state.vault) || !(isShown || this.mayShow(fromSession, now))) return;
    const device = { fromSession, sdId, label, platform, expiresAt: now + SHOWN_MS };
    const stillWaiting = others.filter(({ expiresAt }) => expiresAt > now);
    core.set({ waiting: [device, ...stillWaiting].slice(0, WAITING_KEPT) });
  }

  /**
   * Limits how often a waiting device is shown: somebody with a stolen password must not nag until the person gives in.
   */
  private mayShow(session: string, now: number): boolean {
    for (const [key, { at }] of this.shown) if (now - at > FORGOTTEN_MS) this.shown.delete(key);
    const before = this.shown.get(session);
    if (!before && this.shown.size >= SESSIONS_MAX) return false;
    if (before && (before.shows >= SHOWS_MAX || (now - before.at < SHOWN_MS && !before.withdrawn)))
      return false;
    this.shown.set(session, { at: now, shows: (before?.shows ?? 0) + 1 });
    return true;
  }

  dismissWaiting(session: string): void {
    const waiting = this.core.state.waiting.filter(({ fromSession }) => fromSession !== session);
    if (waiting.length < this.core.state.waiting.length) this.core.set({ waiting });
  }

  walked({ events, wasCertified, state }: OwnWalk): void {
    const { core } = this;
    const devices = events.flatMap((event) => (event.kind === 'added' ? [event.device] : []));
    const ids = new Set(devices.map(({ sdId }) => sdId));
    const waiting = core.state.waiting.filter(({ sdId }) => !ids.has(sdId));
    if (waiting.length < core.state.waiting.length) core.set({ waiting });
    this.show(wasCertified ? devices : [], state);
  }

  async refreshAdded(login: Login): Promise<void> {
    const { core } = this;
    const devices = await core.still(login, core.vault.unansweredAdded(login.userId)).catch(() => null);
    if (devices && core.isLive(login)) this.show(devices, core.state.vault);
  }

  private show(devices: readonly AddedDevice[], view: SecretVaultView | null): void {
    const { core } = this;
    const { added } = core.state;
    const certified = certifiedView(view);
    const isNew = ({ sdId }: AddedDevice) =>
      sdId !== certified?.sdId &&
      !this.answered.has(sdId) &&
      !this.approved.has(sdId) &&
      !added.some((device) => device.sdId === sdId);
    const more = devices
      .filter(isNew)
      .map(({ sdId, label, platform, addedAt }) => ({ sdId, label, platform, addedAt }));
    // A device that was removed elsewhere needs no answer any more.
    const isGone = ({ sdId }: AddedDevice) =>
      certified !== null && !certified.devices.some((device) => device.sdId === sdId);
    const left = added.filter((device) => !isGone(device));
    if (more.length > 0 || left.length < added.length) {
      core.set({ added: keepAlerts([...left, ...more.filter((device) => !isGone(device))], view) });
    }
  }

  dismissAdded(sdId: string): void {
    this.answered.add(sdId);
    const added = this.core.state.added.filter((device) => device.sdId !== sdId);
    if (added.length < this.core.state.added.length) this.core.set({ added });
  }

  /** The person has said that they know the device. */
  async answerAdded(sdId: string): Promise<void> {
    const { core } = this;
    this.dismissAdded(sdId);
    const { login } = core;
    if (login) await core.vault.ackAdded(login.userId, sdId).catch(() => {});
    core.set(this.alerts.next());
  }
}
