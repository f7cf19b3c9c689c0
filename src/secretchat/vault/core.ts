// What all parts of the vault share: its store, its questions, its one queue, and what it remembers only while the app
// runs. The parts are functions that take the core and run inside a turn of the queue: none of them may call `serial`.
import type { Bytes } from '../../e2e/bytes';
import { SecretError } from '../../e2e/errors';
import { parseStoredPin } from '../../e2e/roster/pin';
import type { RosterDevice, RosterPin } from '../../e2e/roster/rosterTypes';
import { type Clock, systemClock } from '../../platform/clock';
import { createMutex } from '../../platform/locks';
import { jsonObject } from '../../vocabulary/jsonObject';
import type { BackWalk } from './backWalk';
import type { KeychainWalk } from './keychainWalk';
import type { VaultRun } from './linking/linkRun';
import { forgetDerivedKeys, knewIdentity, type SecretVaultRecord } from './record';
import type { RestoreRun } from './restore/restoreRun';
import { accountKey, heldKey } from './storeKeys';
import type { SecretConfirm, SecretConfirmRequest, SecretVaultStore } from './types';

const PINS_READ_MAX = 8;

export interface VaultSetup {
  readonly store: SecretVaultStore;
  readonly confirm: SecretConfirm;
  readonly clock?: Clock;
}

/** The device that this one added last. */
interface LastAdded {
  readonly userId: string;
  readonly aikPub: string;
  /** The epoch of the head before the device was added. */
  readonly epoch: number;
  readonly device: RosterDevice;
  readonly at: number;
}

export class VaultCore {
  readonly store: SecretVaultStore;
  readonly confirm: SecretConfirm;
  readonly clock: Clock;

  run: VaultRun | null = null;
  lastAdd: LastAdded | null = null;
  /** The person has agreed to leave, so deleting the keys right after that asks nothing more. */
  leaveOk: { readonly userId: string; readonly at: number } | null = null;
  /** Accounts whose `heldKey` mark is known to be stored. */
  readonly held = new Set<string>();
  /** When an account was signed up on this phone. */
  readonly signedUpHere = new Map<string, number>();
  readonly keychains = new Map<string, KeychainWalk>();
  /** By account: a new hidden key whose publisher has yet to show that it handed on the one before. */
  readonly pendingJudge = new Map<string, { readonly hkId: string; readonly prevHkId: string }>();
  readonly restores = new Map<string, RestoreRun>();
  /** The recovery key that is being shown. */
  readonly pendingRk = new Map<string, { readonly rk: Bytes; readonly at: number }>();
  /** Key seals already made for other devices. */
  readonly resealed = new Set<string>();
  /** The retained keys that the last complete keychain walk opened. */
  readonly lastOpenedRetained = new Map<string, readonly string[]>();
  /** Walks back over the earlier identities of contacts and of the own account. */
  readonly backWalks = new Map<string, BackWalk>();
  readonly repins = new Map<
    string,
    { readonly aikPub: string; readonly partial: RosterPin; readonly at: number }
  >();

  /** Cache of the record last read: most steps read the same one again. */
  #read: { readonly text: string; readonly record: SecretVaultRecord } | null = null;
  /** Cache of the contacts' pins last read, by contact: a long chain makes a long text. */
  readonly #pins = new Map<string, { readonly text: string; readonly pin: RosterPin }>();

  constructor({ store, confirm, clock = systemClock }: VaultSetup) {
    this.store = store;
    this.confirm = confirm;
    this.clock = clock;
  }

  now(): number {
    return this.clock.now();
  }

  /** Runs the steps of all accounts one after another. */
  readonly serial = createMutex();

  async asks(request: SecretConfirmRequest): Promise<boolean> {
    return !!(await this.confirm(request));
  }

  async load(userId: string): Promise<SecretVaultRecord | null> {
    const text = await this.store.get(accountKey(userId));
    if (text === null) return null;
    if (this.#read?.text !== text) {
      // The error of a bad text must not quote it.
      const record = jsonObject(text);
      if (record?.v !== 1) throw new SecretError('bad-input', 'vault record');
      this.#read = { text, record: record as unknown as SecretVaultRecord };
    }
    const { record } = this.#read;
    if (record.userId !== userId) throw new SecretError('bad-input', 'vault record');
    return record;
  }

  async save(record: SecretVaultRecord): Promise<void> {
    if (knewIdentity(record)) await this.markHeld(record.userId);
    await this.store.set(accountKey(record.userId), JSON.stringify(record));
  }

  pinIn(text: string, contactId: string): RosterPin {
    const known = this.#pins.get(contactId);
    if (known?.text === text) return known.pin;
    const pin = parseStoredPin(text, contactId, this.now());
    if (this.#pins.size >= PINS_READ_MAX) this.#pins.clear();
    this.#pins.set(contactId, { text, pin });
    return pin;
  }

  /** Marks the account as known to this phone, which then never makes an identity for it silently. */
  async markHeld(userId: string): Promise<void> {
    if (this.held.has(userId)) return;
    await this.store.set(heldKey(userId), '1');
    this.held.add(userId);
  }

  async neverKnewIdentity(userId: string, record: SecretVaultRecord | null): Promise<boolean> {
    if ((record && knewIdentity(record)) || this.held.has(userId)) return false;
    return (await this.store.get(heldKey(userId))) === null;
  }

  /** Drops all cached secrets, whichever account they belong to. */
  forgetSecrets(): void {
    this.#read = null;
    forgetDerivedKeys();
  }
}
