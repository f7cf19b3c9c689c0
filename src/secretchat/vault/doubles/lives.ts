// Two people with several phones each, whose devices come, go, get lost and start again while they write to one another
// and answers get lost. The same seed gives the same lives.
import { pinUsable } from '../../../e2e/roster/pin';
import { pick, type Roll, seededDice } from '../../../platform/doubles/dice';
import { letIn } from './linking';
import { read, type Sent, write } from './messages';
import { createPhones, type Phone } from './phones';
import { restore } from './restoring';

const PEOPLE = ['ana', 'ben'] as const;
const PHONES_EACH_MAX = 4;
const STEPS = 30;

/** Most identity changes for each person: a new device is told of two earlier identities only. */
const LOSSES_MAX = 2;

const otherOf = (name: string): string => PEOPLE.find((other) => other !== name)!;

interface Written {
  readonly sent: Sent;
  readonly text: string;
}

class Lives {
  readonly #phones = createPhones();
  readonly #owned = new Map<string, Phone[]>();
  readonly #written: Written[] = [];
  readonly #losses = new Map<string, number>();
  /** The recovery code that each person wrote down. */
  readonly #codes = new Map<string, string>();
  readonly log: string[] = [];

  constructor(private readonly roll: Roll) {}

  async begin(): Promise<void> {
    for (const name of PEOPLE) {
      const phone = this.#phones.phone(name, `${name} 0`);
      this.#owned.set(name, [phone]);
      await phone.setUp();
      if (this.roll(2) === 0) await phone.publish(await phone.vault.upgradeV2(name));
    }
    for (const name of PEOPLE) await this.#owned.get(name)![0]!.follow(otherOf(name));
  }

  async step(): Promise<void> {
    const name = pick(this.roll, PEOPLE);
    const phones = this.#owned.get(name)!;
    const phone = pick(this.roll, await this.#certified(name));
    const at = phones.indexOf(phone);
    const did =
      this.roll(8) === 0 ? await this.#dieWithin(phone, phones) : await this.#doSomething(phone, phones);
    this.log.push(`${name} ${at}: ${did}`);
    this.#phones.pass(1000 + this.roll(20_000));
  }

  /** Ends the app in the middle of an action, after any of the writes to its store. */
  async #dieWithin(phone: Phone, phones: Phone[]): Promise<string> {
    const { store } = phone;
    const { set, delete: remove } = store;
    let left = this.roll(6);
    const until =
      <A extends unknown[]>(step: (...given: A) => Promise<void>) =>
      async (...given: A) => {
        if (left-- <= 0) throw new Error('The app has ended');
        return step(...given);
      };
    store.set = until(set);
    store.delete = until(remove);
    let did: string;
    try {
      did = await this.#doSomething(phone, phones);
    } catch (error) {
      did = `ends: ${(error as Error).message}`;
    }
    store.set = set;
    store.delete = remove;
    return `${did}, then ${await this.#restart(phone, phones)}`;
  }

  async #certified(name: string): Promise<Phone[]> {
    const phones = this.#owned.get(name)!;
    const states = await Promise.all(phones.map((phone) => phone.state()));
    const able = phones.filter((_, i) => states[i]!.kind === 'certified');
    if (able.length === 0) throw new Error(`${name} has lost the account`);
    return able;
  }

  async #doSomething(phone: Phone, phones: Phone[]): Promise<string> {
    const { userId, vault } = phone;
    const kind = this.roll(12);
    if (kind < 4) return this.#write(phone);
    if (kind === 4) return this.#restart(phone, phones);
    if (kind === 5) {
      await vault.keychainStep(userId, { begin: true });
      return `walks the keychain: ${JSON.stringify((await phone.walkKeychain())?.holdsHead)}`;
    }
    const state = await this.#prepare(phone);
    if (state.kind !== 'certified') return 'is no longer listed';
    if (kind === 10 && !state.v2)
      return `upgrades: ${await this.#send(phone, await vault.upgradeV2(userId))}`;
    const others = state.devices.filter((device) => device.sdId !== state.sdId);
    if (kind === 6 || kind === 7 || others.length === 0) return this.#letIn(phone, phones);
    const other = pick(this.roll, others);
    if (kind === 8)
      return `removes ${other.label}: ${await this.#send(phone, await vault.removeDevice(userId, other.sdId))}`;
    if (kind === 9 && (this.#losses.get(userId) ?? 0) < LOSSES_MAX) {
      this.#losses.set(userId, (this.#losses.get(userId) ?? 0) + 1);
      const { sessionId, nonce } = phone.line;
      const reset = await vault.lostOrStolen(userId, { sessionId, nonce }, [other.sdId]);
      return `loses ${other.label}: ${await this.#send(phone, reset, 'secret-identity-reset')}`;
    }
    const code = this.#codes.get(userId);
    if (kind === 10 && code) return this.#restore(userId, code, phones);
    const begun = await vault.recoveryBegin(userId);
    if (!begun) return 'gets no recovery key';
    const saved = await this.#send(phone, await vault.recoverySave(userId));
    vault.recoveryEnd(userId);
    if (saved === 'ok') this.#codes.set(userId, begun.code);
    return `saves a recovery key: ${saved}`;
  }

  /** Restores the account on a new phone, which removes all others. */
  async #restore(userId: string, code: string, phones: Phone[]): Promise<string> {
    const fresh = this.#phones.phone(userId, `${userId} restored`);
    const outcome = await restore(fresh, code);
    if (outcome !== 'ok') return `can’t restore: ${outcome}`;
    phones.push(fresh);
    for (const { sent } of this.#written.toReversed()) {
      if (sent.from === userId) await fresh.vault.seedContact(userId, otherOf(userId), sent);
    }
    await fresh.vault.seedEnd(userId);
    await fresh.follow(otherOf(userId));
    return `restores on ${phones.length - 1}`;
  }

  /** Sends a frame. The frame may get lost, or its response. */
  async #send(phone: Phone, frame: object | null, type = 'secret-roster-publish'): Promise<string> {
    if (!frame) return 'nothing to send';
    const luck = this.roll(4);
    if (luck === 0) return 'lost';
    if (luck === 1) {
      phone.ask(type, 'secret-result', frame);
      return 'unanswered';
    }
    return (await phone.write(type, frame)) ?? 'ok';
  }

  /** Does what an app does once it is connected. */
  async #prepare(phone: Phone) {
    const { userId, vault } = phone;
    await phone.sync();
    const alerts = await vault.alerts(userId);
    if (alerts.some(({ kind }) => kind === 'keys-changed')) {
      for (const { key } of alerts) await vault.answerKeysChanged(userId, true, key);
    }
    await phone.takeSeals();
    await vault.recoveryFate(userId);
    const held = await vault.heldNext(userId);
    if (held) await phone.publish(held);
    return phone.state();
  }

  async #write(phone: Phone): Promise<string> {
    const { userId, vault } = phone;
    const other = otherOf(userId);
    await this.#prepare(phone);
    const peer = await phone.follow(other);
    const context = await vault.messageContext(userId, other);
    if (!context?.own || !pinUsable(peer)) return 'can’t write';
    const text = `message ${this.#written.length}`;
    const sent = await write(phone, other, text, this.#phones.clock.now());
    if (!sent.sig) return 'may not sign';
    this.#written.push({ sent, text });
    return `writes ${text}`;
  }

  async #restart(phone: Phone, phones: Phone[]): Promise<string> {
    phone.close();
    phones[phones.indexOf(phone)] = this.#phones.phone(phone.userId, phone.label, phone.store);
    return 'starts again';
  }

  async #letIn(phone: Phone, phones: Phone[]): Promise<string> {
    const states = await Promise.all(phones.map((one) => one.state()));
    let newcomer = phones.find((_, i) => states[i]!.kind === 'device');
    if (!newcomer) {
      if (phones.length === PHONES_EACH_MAX) return 'has phones enough';
      newcomer = this.#phones.phone(phone.userId, `${phone.userId} ${phones.length}`);
      phones.push(newcomer);
    }
    await newcomer.sync();
    if ((await newcomer.state()).kind === 'certified') return 'sees the other phone back';
    return `lets ${phones.indexOf(newcomer)} in: ${(await letIn(phone, newcomer, newcomer.label)) ?? 'ok'}`;
  }

  /** Keeps everybody connected for a while, with nothing lost. */
  async settle(): Promise<void> {
    for (let round = 0; round < 3; round++) {
      for (const [name, phones] of this.#owned) {
        for (const phone of phones) {
          const state = await this.#prepare(phone);
          if (state.kind !== 'certified') continue;
          const keychain = await phone.walkKeychain();
          if (keychain?.holdsHead === false) await this.#reseal(name, state.sdId);
          await phone.follow(otherOf(name));
        }
      }
    }
  }

  async #reseal(name: string, sdId: string): Promise<void> {
    for (const other of await this.#certified(name)) {
      const seal = await other.vault.resealFor(name, sdId);
      if (seal) other.ask('secret-key-seal-put', '', seal);
    }
  }

  /**
   * Lists lost trust, messages that a phone can't read though it should, and those that it can though it should not.
   */
  async faults(): Promise<string[]> {
    const faults: string[] = [];
    for (const [name, phones] of this.#owned) {
      const other = otherOf(name);
      for (const [at, phone] of phones.entries()) {
        const state = await phone.state();
        const pin = await phone.vault.pin(name, other);
        if (pin?.tampered || pin?.pendingChange) faults.push(`${name} ${at} doesn’t trust ${other}`);
        for (const { sent, text } of this.#written) {
          const got = await read(phone, other, sent);
          const wasTold = state.kind !== 'none' && sent.wraps.some((wrap) => wrap.sdId === state.sdId);
          const isMeant = wasTold || sent.hkWraps.some((wrap) => wrap.userId === name);
          if (state.kind === 'certified' && isMeant && got !== text)
            faults.push(`${name} ${at} reads ${text} as ${got}`);
          if (state.kind !== 'certified' && !wasTold && got === text)
            faults.push(`${name} ${at} still reads ${text}`);
        }
      }
    }
    return faults;
  }
}

/** Runs one random life; returns its faults, after the steps that led to them. */
export async function liveThrough(seed: number): Promise<readonly string[]> {
  const lives = new Lives(seededDice(seed));
  try {
    await lives.begin();
    for (let step = 0; step < STEPS; step++) await lives.step();
    await lives.settle();
    const faults = await lives.faults();
    return faults.length > 0 ? [`seed ${seed}`, ...lives.log, ...faults] : [];
  } catch (error) {
    return [`seed ${seed}`, ...lives.log, String((error as Error).stack)];
  }
}
