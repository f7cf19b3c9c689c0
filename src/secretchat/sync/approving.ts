// This device, the approver, lets another one of the account into the secret chats.
import type { SecretDeviceLink } from '../../e2e/devices/linkQr';
import type { SecretFrames } from '../frames';
import type { ApprovalStart, RosterPublication } from '../vault/types';
import type { FreshStart } from './freshStart';
import type { OwnIdentity } from './identity';
import type { OwnRoster } from './ownRoster';
import type { Run } from './run';
import { type Login, refusalOf, type SyncCore } from './syncCore';

const MORE_PUBLISHES = 3;
/** The device that shows the typed code answers sooner than this. */
const ANSWER_MS = 5000;

export class Approving {
  /** Devices that were approved here, so the person is not asked about them again. */
  readonly approved = new Set<string>();
  private pairing: Promise<string> | null = null;

  constructor(
    private readonly core: SyncCore,
    private readonly run: Run,
    private readonly own: OwnRoster,
    private readonly identity: OwnIdentity,
    private readonly freshStart: FreshStart,
  ) {}

  /** Approves a device by the code that it shows, typed or scanned. */
  approve(input: Extract<ApprovalStart, { kind: 'code' | 'qr' }>): Promise<void> {
    const { core, run } = this;
    return core.act(undefined, async (login) => {
      if (!(await this.identity.prepareChange(login))) {
        core.set({ run: { role: 'approver', phase: 'failed', reason: 'unanswered' } });
        return;
      }
      const begun = await core.still(login, core.vault.approveBegin(login.userId, input));
      if (!('offer' in begun)) return;
      const { ownFingerprint, offer, toSdId } = begun;
      run.open({ role: 'approver', phase: 'waiting', ownFingerprint });
      run.provision({ step: 'offer', data: offer, ...(toSdId && { toSdId }) });
      if (input.kind !== 'code') return;
      const { number } = run;
      core.clock.setTimer(ANSWER_MS, () => run.number === number && this.doubtCode());
    });
  }

  /** Warns that the typed code may be wrong: a device that shows another code doesn't answer, or not readably. */
  private doubtCode(): void {
    const { live } = this.run;
    const isTyped = live?.role === 'approver' && !live.pair && !live.link;
    if (isTyped && live.phase === 'waiting') this.run.change({ unanswered: true });
  }

  /** Begins a run for a device that is yet to sign in; returns what its sign-in link must carry. */
  approveLink(): Promise<SecretDeviceLink | null> {
    const { core, run } = this;
    return core.act(null, async (login) => {
      if (!(await this.identity.prepareChange(login))) return null;
      const begun = await core.still(login, core.vault.approveBegin(login.userId, { kind: 'link' }));
      if (!('link' in begun)) return null;
      const { ownFingerprint, link } = begun;
      run.open({ role: 'approver', phase: 'waiting', ownFingerprint, link });
      return link;
    });
  }

  /** Shows a code on this screen, by which the other device joins when it scans it. */
  approvePair(): Promise<string> {
    this.pairing ??= this.beginPair().finally(() => {
      this.pairing = null;
    });
    return this.pairing;
  }

  private beginPair(): Promise<string> {
    const { core, run } = this;
    return core.act('unanswered', async (login) => {
      if (!(await this.identity.prepareChange(login))) return 'unanswered';
      const { number } = run;
      const reply = await core.ask(login, { type: 'secret-pair-ticket-req' }, ['secret-pair-ticket']);
      if (run.number !== number) return 'unanswered';
      const ticket = reply?.ticket;
      if (!ticket) return reply?.refused ?? 'unanswered';
      const begun = await core.still(login, core.vault.approveBegin(login.userId, { kind: 'pair', ticket }));
      if (run.number !== number) {
        core.vault.endRun();
        return 'unanswered';
      }
      if (!('pairQr' in begun)) return 'unanswered';
      const { ownFingerprint, pairQr } = begun;
      run.open({ role: 'approver', phase: 'waiting', ownFingerprint, pair: true, pairQr }, { ticket });
      return 'ok';
    });
  }

  redeemed({ ticket, sessionId, conflict }: SecretFrames['secret-pair-redeemed']): void {
    const { run } = this;
    const { current } = run;
    if (current?.role !== 'approver' || !current.pair || run.peers.ticket !== ticket) return;
    if (!conflict) {
      if (!run.live) return;
      run.change({ redeemed: true });
      void this.linkRedeemed(sessionId);
    } else if (['sending', 'publishing', 'done'].includes(current.phase)) run.change({ conflict: true });
    else if (run.live) {
      run.drop();
      run.disarm({ phase: 'compromised', reason: 'pair-conflict' });
    }
  }

  /** Takes the session that used the link or the code, as the server names it. */
  linkRedeemed(session: string): Promise<void> {
    const { core, run } = this;
    return core.inBackground(core.login, async (login) => {
      const verdict = await core.still(login, core.vault.approveExpectSession(session));
      if (!run.live) return;
      if (verdict === 'compromised') return this.compromised();
      run.peers.redeemer = session;
      if (run.peers.early !== session) return;
      run.peers.early = null;
      await this.consent(login, session);
    });
  }

  private compromised(): void {
    this.run.drop();
    this.run.disarm({ phase: 'compromised' });
  }

  async hello(login: Login, { fromSession, data }: SecretFrames['secret-provision']): Promise<void> {
    const { core, run } = this;
    const verdict = await core.still(login, core.vault.approveHello(fromSession, data));
    const { live } = run;
    if (live?.role !== 'approver') return;
    if (verdict.kind === 'refused') return run.disarm({ phase: 'refused', reason: verdict.reason });
    if (verdict.kind !== 'ok') {
      // After a hello that is merely bad, the run waits for the next one.
      if (verdict.kind === 'compromised') this.compromised();
      if (verdict.kind === 'closed') run.disarm({ phase: 'failed' });
      if (verdict.kind === 'bad') this.doubtCode();
      return;
    }
    const { sdId, label, platform, fingerprint } = verdict;
    run.peers.newcomerSdId = sdId;
    run.change({ label, platform, fingerprint, unanswered: false });
    const isExpected = !(live.link || live.pair) || run.peers.redeemer === fromSession;
    if (isExpected) return this.consent(login, fromSession);
    run.peers.early = fromSession;
    run.change({ phase: 'waiting-session' });
  }

  private async consent(login: Login, session: string): Promise<void> {
    const { core, run } = this;
    run.peers.session = session;
    run.change({ phase: 'asking' });
    const { number } = run;
    const agreed = await core.still(login, core.vault.approveConsent());
    if (run.number !== number || run.live?.phase !== 'asking') return;
    if (!agreed) {
      run.drop();
      run.provision({ step: 'abort', toSession: session });
      return run.disarm({ phase: 'declined' });
    }
    run.peers.session = agreed.toSession;
    run.change({ phase: 'sending' });
    run.provision({ step: 'key', toSession: agreed.toSession, data: agreed.key });
  }

  async confirm(login: Login, { fromSession, data }: SecretFrames['secret-provision']): Promise<void> {
    const { core, run } = this;
    if (run.peers.session !== fromSession || run.live?.phase !== 'sending') return;
    const next = await core.still(login, core.vault.approveFinish(fromSession, data));
    if (!next) return run.disarm({ phase: 'failed' });
    if (run.peers.newcomerSdId) this.approved.add(run.peers.newcomerSdId);
    run.disarm({ phase: 'publishing' });
    const refused = await this.publish(login, next);
    await core.still(login, this.own.sync());
    // Only the account's roster shows whether the newcomer was added, not the server's response.
    const isListed = !!run.peers.newcomerSdId && this.own.lists(run.peers.newcomerSdId);
    if (isListed) void this.freshStart.deviceLetIn();
    run.disarm(
      isListed ? { phase: 'done' } : { phase: 'failed', reason: `unlisted:${refused ?? 'unanswered'}` },
    );
  }

  /** The newcomer holds the keys already, so publishing its entry is retried when no response comes. */
  private async publish(login: Login, next: RosterPublication): Promise<string | null> {
    const { core } = this;
    let answer = await this.own.publish(login, next);
    for (let more = 0; more < MORE_PUBLISHES && answer.refused === 'unanswered'; more++) {
      answer = await this.own.publish(login, next);
    }
    if (answer.refused === 'stale') {
      await core.still(login, this.own.sync());
      const retry = await core.still(login, core.vault.approveRetry(login.userId));
      if (retry === 'listed') return null;
      if (retry) answer = await this.own.publish(login, retry);
    }
    return answer.ok ? null : refusalOf(answer);
  }
}
