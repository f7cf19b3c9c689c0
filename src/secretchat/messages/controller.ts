// The secret threads: what they say, and everything that the person does in them.
import { pinUsable } from '../../e2e/roster/pin';
import type { RosterPin } from '../../e2e/roster/rosterTypes';
import { batch } from '../../state/signal';
import type { Readable } from '../../state/store';
import type { SendFailureReason } from '../../vocabulary/chat/sendFailures';
import type { LimitsLines } from '../limitsLines';
import type { LookedAt } from '../lookedAt';
import type { SecretSyncController } from '../sync/controller';
import type { SyncCore } from '../sync/syncCore';
import type { SecretVaultView } from '../vault/types';
import { Backfill } from './backfill';
import { Ciphertexts } from './ciphertexts';
import { Editing } from './editing';
import { ForwardingConsent } from './forwardingConsent';
import { MessageCore } from './messageCore';
import type { OpenedRowView, SecretDmRow, SecretDmState } from './messageState';
import { Opening, rowTime } from './opening';
import { SecretOutbox, type SecretOutboxStore } from './outbox';
import { type SecretSendBlock, sendBlock, textCap } from './sealing';
import { Seeding } from './seeding';
import { SecretSending } from './sending';
import { SecretThreads } from './threads';

export interface SecretDmHosts {
  readonly limitsLines: LimitsLines;
  readonly lookedAt: LookedAt;
  readonly outbox: SecretOutboxStore;
  /**
   * Called once for each new message that could be opened, or waits for the friend's new keys to be accepted. Its text is
   * left out when there is a warning about it.
   */
  onIncoming(peerId: string, row: SecretDmRow): void;
  /** Messages up to this time need no notification any more: they were read on another device, or deleted. */
  onReadElsewhere(peerId: string, upToTs: number): void;
  /** A friend has written while the connection was down. */
  onMissed?(peerId: string, sentAt: number): void;
  /** A text has failed, and its chat, which shows this, isn't open. */
  onSendFailed?(reason: SendFailureReason): void;
}

export class SecretDmController implements Readable<SecretDmState> {
  private readonly core: MessageCore;
  readonly consent: ForwardingConsent;
  private readonly ciphertexts: Ciphertexts;
  private readonly opening: Opening;
  readonly sending: SecretSending;
  readonly editing: Editing;
  private readonly outbox: SecretOutbox;
  private readonly backfill: Backfill;
  private readonly seeding: Seeding;
  readonly threads: SecretThreads;
  private readonly ends: readonly (() => void)[];
  private known = '';
  private wasClaimed = false;
  private vaultKind: SecretVaultView['kind'] | undefined;
  private untrusted = new Set<string>();
  private readonly devices = new Map<string, RosterPin['devices']>();

  readonly get = (): SecretDmState => this.core.state;
  readonly subscribe: Readable<SecretDmState>['subscribe'];

  constructor(
    sync: SyncCore,
    identity: SecretSyncController,
    private readonly hosts: SecretDmHosts,
  ) {
    const core = new MessageCore(sync, identity);
    this.core = core;
    this.subscribe = core.store.subscribe;
    const save = () => this.outbox.save();
    this.consent = new ForwardingConsent(core);
    this.ciphertexts = new Ciphertexts(core);
    this.opening = new Opening(core, this.ciphertexts, {
      opened: (peerId, row, view) => this.opened(peerId, row, view),
      waits: (peerId, row) => this.hosts.onIncoming(peerId, row),
    });
    this.sending = new SecretSending(core, this.consent, save, (peerId, reason) => {
      if (!this.threads.isOpen(peerId)) hosts.onSendFailed?.(reason);
    });
    this.editing = new Editing(core, save);
    this.outbox = new SecretOutbox(core, hosts.outbox, this.sending, this.editing);
    this.backfill = new Backfill(core, this.ciphertexts);
    this.seeding = new Seeding(core, this.ciphertexts, () => this.threads.openAgain());
    this.threads = new SecretThreads(core, {
      opening: this.opening,
      sending: this.sending,
      editing: this.editing,
      lookedAt: hosts.lookedAt,
      onReadElsewhere: (peerId, upToTs) => hosts.onReadElsewhere(peerId, upToTs),
      onMissed: (peerId, sentAt) => hosts.onMissed?.(peerId, sentAt),
    });
    this.ends = [
      identity.subscribe(() => this.identityChanged()),
      identity.hiddenKeys.subscribe(() => {
        this.opening.reopenNoKey();
        this.backfill.keysGrew();
        if (core.account) hosts.lookedAt.forget(core.account.userId);
      }),
    ];
  }

  get limitsLines(): LimitsLines {
    return this.hosts.limitsLines;
  }

  get state(): SecretDmState {
    return this.core.state;
  }

  // The connection.

  signedIn(userId: string, enabled: boolean): void {
    const { core } = this;
    if (core.account?.userId !== userId) {
      this.reset();
      core.account = { userId };
    }
    core.set({ enabled });
    this.wasClaimed = false;
    this.threads.lineRenewed();
    this.sending.lineRenewed();
    this.editing.lineRenewed();
    this.consent.restore();
    void this.outbox.restore();
  }

  featuresChanged(enabled: boolean): void {
    const { core } = this;
    if (core.state.enabled === enabled) return;
    core.set({ enabled });
    if (core.isClaimed) this.goOn();
  }

  reset(): void {
    batch(() => {
      this.outbox.reset();
      for (const part of [
        this.consent,
        this.opening,
        this.sending,
        this.editing,
        this.backfill,
        this.seeding,
      ]) {
        part.reset();
      }
      this.threads.reset();
      this.known = '';
      this.wasClaimed = false;
      this.vaultKind = undefined;
      this.untrusted = new Set();
      this.devices.clear();
      this.core.reset();
    });
  }

  dispose(): void {
    this.reset();
    for (const end of this.ends) end();
  }

  /** Continues when the server offers secret messages again. */
  private goOn(): void {
    this.threads.openAgain();
    this.sending.flush();
    this.editing.flush();
  }

  private identityChanged(): void {
    const { core } = this;
    const { userId } = core.account ?? {};
    if (userId === undefined) return;
    const { claimed, vault, ownSettled, alertsRevision, contacts } = core.identity.state;
    this.outbox.dropOrphans();
    this.followTrust();
    const known = JSON.stringify([
      claimed,
      vault,
      ownSettled,
      alertsRevision,
      [...contacts].map(([id, { state, pin }]) => [id, state, pin?.aikPub, pin?.epoch, pin?.rosterHash]),
    ]);
    if (known === this.known) return;
    this.known = known;
    if (claimed && !this.wasClaimed) {
      core.forgetChains();
      this.threads.openAgain();
      this.threads.loadMissed();
    }
    this.wasClaimed = claimed;
    if (claimed) {
      this.sending.flush();
      this.editing.flush();
      this.backfill.identityChanged();
      if (vault?.kind === 'certified') void this.seeding.run();
    }
    this.opening.reopenWaiting();
    this.followOwnKeys(vault?.kind);
    this.followDevices();
  }

  private followOwnKeys(kind: SecretVaultView['kind'] | undefined): void {
    const before = this.vaultKind;
    if (kind === before) return;
    this.vaultKind = kind;
    // This device may have loaded messages before it got its keys.
    if (kind === 'certified') this.opening.reopenNoKey();
    // The person took the secret chats off this device, so what it had opened goes as well.
    if (kind === 'none' && before) {
      this.opening.reset();
      for (const peerId of this.core.state.byPeer.keys()) this.opening.reopenThread(peerId);
    }
  }

  private followDevices(): void {
    for (const [id, { pin }] of this.core.identity.state.contacts) {
      const before = this.devices.get(id);
      if (!pinUsable(pin) || pin.devices === before) continue;
      this.devices.set(id, pin.devices);
      if (before) this.opening.devicesChanged(id, new Set(pin.devices.map(({ sdId }) => sdId)));
    }
  }

  /** Opens messages anew when a friend, or this account's own identity, has lost or regained trust. */
  private followTrust(): void {
    const { contacts, vault } = this.core.identity.state;
    const untrusted = new Set([...contacts].flatMap(([id, { pin }]) => (pin?.tampered ? [id] : [])));
    const isOwnRed = vault?.kind === 'device' && vault.red === true;
    if (isOwnRed) untrusted.add(this.core.account!.userId);
    const changed = [...untrusted, ...this.untrusted].filter(
      (id) => untrusted.has(id) !== this.untrusted.has(id),
    );
    this.untrusted = untrusted;
    for (const id of changed) {
      const peers = id === this.core.account!.userId ? [...this.core.state.byPeer.keys()] : [id];
      for (const peerId of peers) this.opening.reopenThread(peerId);
    }
  }

  private opened(peerId: string, row: SecretDmRow, view: OpenedRowView): void {
    const { core } = this;
    const mine = view.fromUserId === core.account?.userId;
    const warned = view.warnings.length > 0;
    const { editSeq } = view;
    if (mine) this.editing.landed(row.id, { editSeq, header: row.envelope?.header, text: row.body });
    this.consent.note(peerId, mine, {
      at: rowTime(row),
      sentAt: view.sentAt,
      allow: view.allowForwardOut,
      uuid: view.uuid,
      warned,
    });
    if (!this.opening.takeUnannounced(peerId, row.id) || mine || view.kind === 'control') return;
    const isPlain = view.kind === 'send' && !warned;
    this.hosts.onIncoming(peerId, isPlain ? row : { ...row, body: '' });
  }

  /** After a restore, some history pages are requested only to learn friends' identities; they are not shown. */
  heardPage(page: Parameters<SecretThreads['page']>[0]): void {
    const isSeed = this.seeding.heard(page);
    if (!isSeed || this.core.thread(page.withUserId).loading) this.threads.page(page);
  }

  // Actions of the person.

  sendBlock(peerId: string): SecretSendBlock | null {
    return sendBlock(this.core, peerId);
  }
  textCap(peerId: string): Promise<number> {
    return textCap(this.core, peerId);
  }
  remove(messageId: string): void {
    if (this.core.sync.parts.send({ type: 'dm-delete', messageId })) return;
    this.core.patchRow(messageId, (row) => ({ ...row, leaving: true }));
  }
  react(messageId: string, emoji: string, add: boolean): void {
    this.core.sync.send({ type: 'dm-react', messageId, emoji, add });
  }
  pin(messageId: string, pinned: boolean): void {
    this.core.sync.send({ type: 'dm-pin', messageId, pinned });
  }

  typing(peerId: string, isTyping: boolean): void {
    this.core.sync.send({ type: 'dm-typing', secret: true, toUserId: peerId, isTyping });
  }
}
