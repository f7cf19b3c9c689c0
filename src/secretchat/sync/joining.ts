// This device, the newcomer, is let into the secret chats by another one of the account.
import type { SecretDeviceLink } from '../../e2e/devices/linkQr';
import type { SecretFrames } from '../frames';
import { UNLISTED_KEY_GRACE_MS } from '../vault/identity/ownPageWalk';
import type { OwnRoster } from './ownRoster';
import type { Run } from './run';
import type { Login, SyncCore } from './syncCore';

const REDEEM_TRIES = 2;

export class Joining {
  constructor(
    private readonly core: SyncCore,
    private readonly run: Run,
    private readonly own: OwnRoster,
    private readonly isRestoring: () => boolean,
  ) {}

  /** Shows a code for the other device to type or scan. */
  join(): Promise<void> {
    const { core, run } = this;
    return core.act(undefined, async (login) => {
      if (this.isRestoring()) return;
      const { label, platform } = core.parts.device();
      const begun = await core.still(login, core.vault.joinBegin(login.userId, label, platform));
      if (this.isRestoring()) return core.vault.endRun();
      const { code, qr, sdId, fingerprint } = begun;
      run.open({ role: 'newcomer', phase: 'showing', code, qr, fingerprint });
      run.provision({ step: 'await', sdId });
    });
  }

  /** Joins with the secret chats' part of the link by which this device has signed in. */
  joinFromLink(link: SecretDeviceLink): Promise<void> {
    const { core } = this;
    return core.act(undefined, async (login) => {
      const { label, platform } = core.parts.device();
      const begun = core.vault.joinFromLink(login.userId, link, label, platform);
      const { hello, toSdId, fingerprint } = await core.still(login, begun);
      this.answer(toSdId, fingerprint);
      this.run.provision({ step: 'hello', toSdId, data: hello });
    });
  }

  private answer(approverSdId: string, fingerprint: readonly string[]): void {
    this.run.open({ role: 'newcomer', phase: 'answered', fingerprint }, { approverSdId });
  }

  /** Joins by the code that was scanned from the other device's screen. */
  joinFromPair(scanned: string): Promise<string> {
    const { core, run } = this;
    return core.act('unanswered', async (login) => {
      if (this.isRestoring() || !run.makeWay()) return 'busy';
      const { label, platform } = core.parts.device();
      const begun = await core.still(login, core.vault.joinFromPair(login.userId, scanned, label, platform));
      if (!begun) return 'not-this-account';
      if (this.isRestoring()) {
        core.vault.endRun();
        return 'busy';
      }
      const { ticket, hello, toSdId, fingerprint } = begun;
      this.answer(toSdId, fingerprint);
      const { number } = run;
      for (let tries = 0; tries < REDEEM_TRIES; tries++) {
        const reply = await core.ask(
          login,
          { type: 'secret-pair-redeem', ticket },
          ['secret-pair-redeem-result'],
          (result) => result.ticket === ticket,
        );
        if (run.number !== number) return 'unanswered';
        if (!reply) continue;
        if (reply.ok) {
          run.provision({ step: 'hello', toSdId, data: hello });
          return 'ok';
        }
        const reason = reply.refused ?? 'disabled';
        run.fail(reason);
        return reason;
      }
      run.fail('unanswered');
      return 'unanswered';
    });
  }

  async offer(login: Login, { fromSession, data }: SecretFrames['secret-provision']): Promise<void> {
    const { core, run } = this;
    const { number } = run;
    const answer = await core.still(login, core.vault.joinOffer(fromSession, data));
    if (!answer || run.number !== number || run.live?.role !== 'newcomer') return;
    run.peers.session = fromSession;
    run.peers.offers.add(fromSession);
    const { approverFingerprint, hello } = answer;
    run.change({ approverFingerprint, offered: true, expiresAt: run.arm() });
    run.provision({ step: 'hello', toSession: fromSession, data: hello });
  }

  async key(login: Login, { fromSession, data }: SecretFrames['secret-provision']): Promise<void> {
    const { core, run } = this;
    const { peers, number } = run;
    if (!peers.approverSdId && !peers.offers.has(fromSession)) return;
    peers.session = fromSession;
    const taken = await core.still(login, core.vault.joinKey(fromSession, data));
    if (run.number !== number) return;
    if (!taken) {
      if (run.live) run.fail('not-confirmed');
      return;
    }
    peers.confirm = { step: 'confirm', toSession: fromSession, data: taken.confirm };
    run.provision(peers.confirm);
    run.disarm({ phase: 'listing' });
    // The other device may disappear before it lists this one, and nothing reports that, so the roster is checked after
    // the grace period.
    core.clock.setTimer(UNLISTED_KEY_GRACE_MS + 1000, () => {
      if (run.number === number && run.current?.phase === 'listing') void this.own.sync();
    });
    await this.own.sync();
  }

  private get isListing(): boolean {
    const { current } = this.run;
    return current?.role === 'newcomer' && current.phase === 'listing';
  }

  /**
   * Sends the confirmation again after a reconnection. An approver that no longer waits for it answers that the run is
   * over.
   */
  confirmAgain(): void {
    const { confirm } = this.run.peers;
    if (confirm && this.isListing) this.run.provision(confirm);
  }

  /** The other device has ended the run, which fails here too unless the roster lists this device already. */
  async givenUp(fromSession: string): Promise<void> {
    const { run } = this;
    const { number } = run;
    if (!this.isListing || run.peers.session !== fromSession) return;
    const isSynced = await this.own.sync();
    if (isSynced && run.number === number && this.isListing) run.fail('aborted');
  }
}
