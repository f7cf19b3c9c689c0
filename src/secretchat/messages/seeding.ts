// After a restore, this device knows none of the friends' identities. The messages that the account itself signed and
// sent to them tell which they were.
import { wipe } from '../../e2e/bytes';
import { ctHashB64 } from '../../e2e/message/messageKeys';
import { openMessage } from '../../e2e/message/openMessage';
import type { RosterPin } from '../../e2e/roster/rosterTypes';
import { pause } from '../../platform/clock';
import type { MessageFrames } from '../frames';
import { Replies } from '../replies';
import type { Login } from '../sync/syncCore';
import { certifiedView } from '../sync/syncState';
import type { HkContext } from '../vault/types';
import type { Ciphertexts } from './ciphertexts';
import type { Account, MessageCore } from './messageCore';
import { readEnvelope } from './messageState';
import { unwrapsOf } from './openContext';

const PAGES_PER_THREAD = 3;
const PAUSE_MS = 250;
const PAGE_MS = 15_000;

interface Seed {
  readonly pin: RosterPin;
  readonly until: number;
}

export class Seeding {
  /** The connection on which seeding runs. */
  private runningOn: Login | null = null;
  /** `run` was called again meanwhile, as another restore may have ended. */
  private isCalled = false;
  private readonly pages: Replies<MessageFrames['dm-history']>;

  constructor(
    private readonly core: MessageCore,
    private readonly ciphertexts: Ciphertexts,
    private readonly onEnd: () => void,
  ) {
    this.pages = new Replies(core.sync.clock);
  }

  reset(): void {
    this.pages.end();
    this.runningOn = null;
  }

  /** Takes a history page; true when seeding had requested it. */
  heard(page: MessageFrames['dm-history']): boolean {
    return this.pages.offer(page);
  }

  /** Seeds friends' identities once for each restore: the vault knows whether one waits for it. */
  async run(): Promise<void> {
    const { account, sync } = this.core;
    const { login } = sync;
    this.isCalled = true;
    if (!account || !login || this.runningOn === login) return;
    this.runningOn = login;
    while (this.isCalled && this.runningOn === login) {
      this.isCalled = false;
      await this.seed(account, login);
    }
    if (this.runningOn === login) this.runningOn = null;
  }

  private async seed(account: Account, login: Login): Promise<void> {
    const { core } = this;
    const { vault } = core;
    const { userId } = account;
    const seed = await vault.restoreSeedContext(userId).catch(() => null);
    if (!seed) return;
    const hk = await vault.hkContext(userId).catch(() => null);
    const isOpen = () => core.sync.isLive(login) && core.now() < seed.until;
    try {
      const ids = core.state.threads.map(({ id }) => id);
      for (const id of ids) {
        if (!isOpen()) break;
        // The line may only have stalled, so this one's turn comes again after the others.
        if ((await this.seedThread(account, id, seed, hk, isOpen)) === 'unanswered') ids.push(id);
      }
    } finally {
      if (core.sync.isLive(login)) {
        await vault.seedEnd(userId).catch(() => {});
        core.forgetChains();
        this.onEnd();
      }
    }
  }

  private async seedThread(
    { userId }: Account,
    peerId: string,
    seed: Seed,
    hk: HkContext | null,
    isOpen: () => boolean,
  ): Promise<'unanswered' | undefined> {
    const { core } = this;
    const { sync, vault } = core;
    let cursor: { readonly before: number; readonly beforeId: string } | null = null;
    for (let count = 0; count < PAGES_PER_THREAD; count++) {
      await pause(sync.clock, PAUSE_MS);
      if (!isOpen()) return;
      const before: number | undefined = cursor?.before;
      const answer: Promise<MessageFrames['dm-history'] | null> = this.pages.next(
        ['dm-history'],
        (page) => page.withUserId === peerId && page.before === before,
        Math.min(PAGE_MS, seed.until - core.now()),
      );
      sync.send({ type: 'dm-history-req', secret: true, withUserId: peerId, ...cursor });
      const page = await answer;
      if (!page) return 'unanswered';
      if (!isOpen()) return;
      const rows = [...page.messages].sort((a, b) => b.ts - a.ts);
      for (const row of rows) {
        if (row.fromUserId !== userId || !isOpen()) continue;
        let envelope = readEnvelope(row.envelope);
        if (envelope?.ctLen !== undefined) {
          const fetched = await this.ciphertexts.fetch(row.id, envelope.header);
          envelope = typeof fetched === 'string' ? null : { ...envelope, ct: fetched.ct };
        }
        if (!envelope) continue;
        const result = await openMessage(envelope, {
          myUserId: userId,
          peerId,
          mySdId: certifiedView(core.identity.state.vault)?.sdId ?? '',
          pins: { own: seed.pin, peer: null },
          rowAt: row.editedAt ?? row.ts,
          fetched: true,
          ownFetched: false,
          rowIsNew: false,
          ...unwrapsOf(vault, userId, hk),
          // This device's keys are newer than any message here, so none has a wrap for them.
          unwrap: async () => null,
        });
        if (!result.ok) continue;
        wipe(result.ck);
        if (result.warnings.length > 0) continue;
        const { header, ct, sig } = envelope;
        if (await vault.seedContact(userId, peerId, { header, ctHash: ctHashB64(ct), sig })) return;
      }
      const oldest = rows.at(-1);
      if (!oldest || !page.hasMore) return;
      cursor = { before: oldest.ts, beforeId: oldest.id };
    }
  }
}
