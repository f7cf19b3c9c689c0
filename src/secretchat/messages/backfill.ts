// Makes older messages readable for devices that come later: each message that this one can open gets a wrap for the
// account's hidden key.

import { wipe } from '../../e2e/bytes';
import { sealHkWrap } from '../../e2e/devices/hiddenKeys';
import { SECRET_BACKFILL_BATCH } from '../../e2e/limits';
import { openMessage } from '../../e2e/message/openMessage';
import { hkIdOf } from '../../e2e/roster/rosterV2';
import { nextTask } from '../../platform/nextTask';
import type { Login } from '../sync/syncCore';
import { certifiedView } from '../sync/syncState';
import type { Ciphertexts } from './ciphertexts';
import type { Account, MessageCore } from './messageCore';
import { readEnvelope } from './messageState';
import { unwrapsOf } from './openContext';

const PAGES_PER_WALK = 10;
/** Attempts to open a row before the walk goes on without it. */
const PATIENCE = 3;

interface Target {
  readonly aikPub: string;
  readonly epoch: number;
  readonly hkId: string;
}

interface BackfillItem {
  readonly messageId: string;
  readonly editSeq: number;
  readonly hkId: string;
  readonly wrap: string;
}

export class Backfill {
  private running: Account | null = null;
  private isDone = false;
  private again = false;
  private head = '';
  private cursor: string | undefined;
  /** The hidden key for which the walk began at the first page; null when this device has got more keys since. */
  private begunFor: string | null = null;
  private readonly failures = new Map<string, number>();

  constructor(
    private readonly core: MessageCore,
    private readonly ciphertexts: Ciphertexts,
  ) {}

  reset(): void {
    this.running = null;
    this.isDone = false;
    this.again = false;
    this.head = '';
    this.cursor = undefined;
    this.begunFor = null;
    this.failures.clear();
  }

  /** Walks through all messages once more when the account's identity or roster has changed. */
  identityChanged(): void {
    const certified = certifiedView(this.core.identity.state.vault);
    if (!certified) return;
    const head = `${certified.aikPub}:${certified.epoch}`;
    const isNew = head !== this.head;
    this.head = head;
    if (isNew) this.isDone = false;
    void this.run(isNew);
  }

  keysGrew(): void {
    this.isDone = false;
    this.begunFor = null;
    void this.run(true);
  }

  private async run(again: boolean): Promise<void> {
    const { core } = this;
    const { account } = core;
    const { login } = core.sync;
    if (!account || !login || this.isDone) return;
    if (this.running === account) {
      this.again ||= again;
      return;
    }
    const { enabled, claimed, vault, ownSettled } = core.identity.state;
    const certified = certifiedView(vault);
    if (!enabled || !claimed || !ownSettled || !certified || certified.disowned || !certified.headHkId)
      return;
    this.running = account;
    this.again = false;
    try {
      const { aikPub, epoch, headHkId: hkId } = certified;
      const hk = await core.vault.hkContext(account.userId);
      if (hk?.held.includes(hkId)) await this.walk(account, login, { aikPub, epoch, hkId });
    } catch {
      // The next change of the identity starts the walk again.
    } finally {
      if (this.running === account) this.running = null;
    }
    if (!this.again || core.account !== account) return;
    this.isDone = false;
    void this.run(false);
  }

  /** Whether alerts or added devices wait for the person's answer: one of the devices may not be theirs. */
  private async isPaused({ userId }: Account): Promise<boolean> {
    const { vault } = this.core;
    const [alerts, added] = await Promise.all([vault.alerts(userId), vault.unansweredAdded(userId)]);
    return alerts.length > 0 || added.length > 0;
  }

  private async walk(account: Account, login: Login, target: Target): Promise<void> {
    const { sync } = this.core;
    const asked = new Set<string>();
    for (let count = 0; count < PAGES_PER_WALK; count++) {
      if (await this.isPaused(account)) return;
      const { cursor } = this;
      if (!cursor) this.begunFor = target.hkId;
      const page = await sync.ask(login, { type: 'secret-backfill-page-req', ...(cursor && { cursor }) }, [
        'secret-backfill-page',
      ]);
      if (!page || page.refused) return;
      const items: BackfillItem[] = [];
      let isWhole = true;
      for (const row of page.rows) {
        const item = await this.itemOf(account, row, target, asked);
        await nextTask();
        if (item === 'later') isWhole = false;
        else if (item) items.push(item);
      }
      for (let at = 0; at < items.length; at += SECRET_BACKFILL_BATCH) {
        if (await this.isPaused(account)) return;
        const frame = {
          type: 'secret-hk-backfill' as const,
          items: items.slice(at, at + SECRET_BACKFILL_BATCH),
        };
        const result = await sync.ask(login, frame, ['secret-hk-backfill-result']);
        if (!result || result.refused.some(({ reason }) => reason === 'rate-limited')) isWhole = false;
      }
      if (!isWhole) return;
      this.cursor = page.cursor;
      if (page.cursor) continue;
      // The walk began for an older hidden key, so earlier pages lack this one: start again from the first.
      this.isDone = this.begunFor === target.hkId;
      if (this.isDone) return;
    }
  }

  private laterOrNever(id: string): 'later' | null {
    const failures = (this.failures.get(id) ?? 0) + 1;
    this.failures.set(id, failures);
    return failures < PATIENCE ? 'later' : null;
  }

  /** Null when the row needs no wrap or can't get one; "later" when the walk must come back to it. */
  private async itemOf(
    account: Account,
    row: Readonly<Record<string, unknown>>,
    target: Target,
    /** Friends whose rosters this walk has requested. */
    asked: Set<string>,
  ): Promise<BackfillItem | 'later' | null> {
    const { userId } = account;
    const { vault } = this.core;
    const { id, fromUserId, toUserId, ts, editedAt } = row;
    let envelope = readEnvelope(row.envelope);
    const peerId = fromUserId === userId ? toUserId : fromUserId;
    if (!envelope || typeof id !== 'string' || typeof peerId !== 'string') return null;
    if (envelope.ctLen !== undefined) {
      const fetched = await this.ciphertexts.fetch(id, envelope.header);
      if (fetched === 'gone') return null;
      if (fetched === 'later') return this.laterOrNever(id);
      envelope = { ...envelope, ct: fetched.ct };
    }
    const [context, hk] = await Promise.all([vault.messageContext(userId, peerId), vault.hkContext(userId)]);
    const own = context?.own;
    const hkPub = own?.v2?.hk?.hkPub;
    if (!own || !hkPub || !hk) return null;
    const isCurrent =
      own.aikPub === target.aikPub && own.epoch === target.epoch && hkIdOf(hkPub) === target.hkId;
    if (!isCurrent || !hk.held.includes(target.hkId)) return 'later';
    const result = await openMessage(envelope, {
      myUserId: userId,
      peerId,
      mySdId: context.sdId,
      pins: { own, peer: context.peer },
      rowAt: Number(editedAt ?? ts),
      fetched: false,
      ownFetched: false,
      rowIsNew: false,
      ...unwrapsOf(vault, userId, { ...hk, old: [] }),
    });
    if (!result.ok) {
      if (result.reason !== 'stale' && result.reason !== 'unknown-device') return null;
      // The friend's newest roster may list the device that sent the message.
      if (asked.has(peerId)) return this.laterOrNever(id);
      asked.add(peerId);
      await this.core.fetchChain(peerId, { anew: true });
      return this.itemOf(account, row, target, asked);
    }
    try {
      const { header, warnings, ck } = result;
      const { from, to, uuid, editSeq } = header;
      const isDoubtful = warnings.some((one) => ['audience', 'split-view', 'downgrade'].includes(one));
      const isForThisIdentity = to.aikPub === own.aikPub && to.epoch <= own.epoch;
      if (isDoubtful || (from.userId !== userId && !isForThisIdentity)) return null;
      const wrap = sealHkWrap(ck, from.userId, uuid, editSeq, userId, hkPub);
      return { messageId: id, editSeq, hkId: target.hkId, wrap };
    } finally {
      wipe(result.ck);
    }
  }
}
