// How the phones of one person come and go in a secret chat: they are let in, removed, stolen and found again, and the
// secret chats are brought back with the recovery key or started fresh.
import { openSession } from '../practice-server/people/sessions';
import { landDueResets } from '../practice-server/secret/resets';
import { pick, type Roll } from '../src/platform/doubles/dice';
import type { KeptByPhone, People, Phone } from '../src/secretchat/doubles/people';
import { certifiedView, keysInQuestion } from '../src/secretchat/sync/syncState';
import { DAY_MS } from '../src/vocabulary/dates/calendar';

const PHONES_MAX = 3;
const PATIENCE_S = 60;

export interface Side {
  /** The phones that may read the chat. */
  phones: Phone[];
  /** Those that were put out, each with what had been written by then, and whether they keep what they could read. */
  out: { readonly phone: Phone; readonly before: readonly string[]; readonly keeps: boolean }[];
  /** The recovery key that the person has written down. */
  code?: string;
  /** How much had been written at the person’s last fresh start. */
  freshAt: number;
}

export interface Life {
  readonly people: People;
  readonly roll: Roll;
  readonly sides: readonly Side[];
  readonly written: string[];
  /**
   * The places in `written` of what a phone may be unable to read: it was written before a fresh start, while the phone was
   * not in the chat.
   */
  readonly missed: WeakMap<KeptByPhone, ReadonlySet<number>>;
  /**
   * The places in `written` of what was written before the friend’s fresh start while the phone was out of the chat. If it
   * went to keys that the friend had only then, the phone can’t learn whose they were, and warns.
   */
  readonly unseen: WeakMap<KeptByPhone, ReadonlySet<number>>;
  /** The devices that another phone let in, about which the person has not answered on this one. */
  readonly strangers: WeakMap<KeptByPhone, Set<string>>;
}

/** How much had been written at the last fresh start of either person. */
const lastFreshAt = ({ sides }: Life): number => Math.max(...sides.map(({ freshAt }) => freshAt));

export const nameOf = ({ account, kept }: Phone): string =>
  `${account.displayName}’s ${kept.session.id.slice(0, 4)}`;

export const peerOf = ({ sides }: Life, phone: Phone): string =>
  sides.map(({ phones }) => phones[0]!.id).find((id) => id !== phone.id)!;

/** Over days all phones sleep, so that no timer runs. */
export async function pass({ clock, hub }: People, ms: number): Promise<void> {
  if (ms < DAY_MS) await clock.advance(ms);
  else clock.setNow(clock.now() + ms);
  landDueResets(hub, clock.now());
}

/** The person looks at the phone: answers its questions, and tries again what has failed. */
export function lookAt(life: Life, phone: Phone): void {
  const { identity, chats } = phone;
  const peerId = peerOf(life, phone);
  const asked = keysInQuestion(identity.state.vault);
  if (asked) void identity.alerts.answerKeysChanged(true, asked);
  if (chats.sendBlock(peerId) === 'peer-changed') void identity.contacts.acceptChange(peerId);
  for (const { state, clientNonce } of chats.state.pending)
    if (state === 'failed') chats.sending.retry(clientNonce);
}

/**
 * The person says that the changes of their keys so far were their own. Otherwise, a fresh start distrusts what was
 * written under them.
 */
export async function claimChanges({ people }: Life, { identity: { alerts, state } }: Phone): Promise<void> {
  for (const { kind, key } of state.alerts) {
    if (kind === 'keys-changed') await people.outcome(alerts.answerKeysChanged(true, key));
  }
}

/** Replaces the phones' connections; true when they soon can send, and have nothing left to send. */
export async function reconnect(life: Life, phones: readonly Phone[]): Promise<boolean> {
  for (const phone of phones) {
    phone.cut();
    phone.connect();
  }
  const isDone = ({ identity, chats }: Phone) =>
    life.people.isReady({ identity }) && chats.state.pending.length + chats.editing.edits.length === 0;
  for (let seconds = 0; seconds < PATIENCE_S; seconds++) {
    await life.people.clock.advance(1000);
    if (phones.every(isDone)) return true;
    for (const phone of phones) lookAt(life, phone);
  }
  return false;
}

/** The person opens the chat for a moment, so that the phone knows the friend. */
export async function lookInto(life: Life, phone: Phone): Promise<void> {
  const { threads } = phone.chats;
  threads.open(peerOf(life, phone));
  await life.people.clock.advance(1000);
  threads.close(peerOf(life, phone));
}

export function putOut({ written }: Life, side: Side, gone: readonly Phone[], keeps = false): void {
  side.phones = side.phones.filter((phone) => !gone.includes(phone));
  side.out.push(...gone.map((phone) => ({ phone, before: [...written], keeps })));
}

export const sdIdOf = ({ identity }: Phone): string => certifiedView(identity.state.vault)!.sdId;

const from = (start: number, end: number): number[] =>
  Array.from({ length: Math.max(0, end - start) }, (_, at) => start + at);

/** The secret chats were taken off the phone, whose app goes on. */
const hasLeft = ({ identity }: Phone): boolean => identity.state.vault?.kind === 'none';

export async function signIn(life: Life, account: Phone['account'], kept?: KeptByPhone) {
  const { people, missed } = life;
  const phone = people.phone(account, kept);
  missed.set(phone.kept, new Set(from(0, lastFreshAt(life))));
  await people.until('it is signed in', () => phone.identity.state.ownSettled);
  return phone;
}

async function comeBack(life: Life, phone: Phone): Promise<Phone> {
  life.missed.set(phone.kept, new Set(from(0, lastFreshAt(life))));
  // What the phone was to ask about went with its secret chats.
  life.strangers.delete(phone.kept);
  await reconnect(life, [phone]);
  return phone;
}

/** A phone that is not in the secret chats: a new one, or one that was put out before. */
async function newcomer(life: Life, side: Side): Promise<Phone> {
  const { phones, out } = side;
  const { account } = phones[0]!;
  const [found] = life.roll(2) ? out.splice(0, 1) : [];
  if (!found) return signIn(life, account);
  if (hasLeft(found.phone)) return comeBack(life, found.phone);
  found.phone.end();
  const missed = life.missed.get(found.phone.kept) ?? [];
  const phone = await signIn(life, account, {
    ...found.phone.kept,
    session: openSession(life.people.world, account.id),
  });
  // What was corrected meanwhile counts, too.
  const newUntil = (end: number) => from(0, end).filter((at) => life.written[at] !== found.before[at]);
  if (found.keeps) life.missed.set(phone.kept, new Set([...missed, ...newUntil(lastFreshAt(life))]));
  const { freshAt } = life.sides.find((other) => other !== side)!;
  const unseen = life.unseen.get(found.phone.kept) ?? [];
  life.unseen.set(phone.kept, new Set([...unseen, ...newUntil(freshAt)]));
  return phone;
}

export async function letIn(life: Life, side: Side): Promise<string> {
  const host = pick(life.roll, side.phones);
  if (side.phones.length === PHONES_MAX || !(await reconnect(life, [host]))) return 'nothing';
  return letInBy(life, side, host);
}

export async function letInBy(life: Life, side: Side, host: Phone): Promise<string> {
  const phone = await newcomer(life, side);
  await life.people.letIn(host, phone);
  for (const { kept } of side.phones.filter((other) => other !== host)) {
    life.strangers.set(kept, new Set([...(life.strangers.get(kept) ?? []), sdIdOf(phone)]));
  }
  side.phones.push(phone);
  await lookInto(life, phone);
  return `${nameOf(host)} lets ${nameOf(phone)} in`;
}

const putOutBy =
  (way: 'remove' | 'lostOrStolen') =>
  async (life: Life, side: Side): Promise<string> => {
    if (side.phones.length === 1) await letIn(life, side);
    const goes = pick(life.roll, side.phones);
    const stays = side.phones.find((phone) => phone !== goes);
    // A phone has to deliver its messages before it goes.
    if (!stays || !(await reconnect(life, [stays, goes]))) return 'nothing';
    const sdId = sdIdOf(goes);
    const { ownDevices } = stays.identity;
    const outcome = await life.people.outcome(
      way === 'remove' ? ownDevices.remove(sdId) : ownDevices.lostOrStolen([sdId]),
    );
    if (outcome !== 'ok') return `${nameOf(goes)} stays: ${outcome}`;
    putOut(life, side, [goes]);
    if (way === 'lostOrStolen') delete side.code;
    return `${nameOf(stays)} puts ${nameOf(goes)} out: ${way}`;
  };

/** The person takes the secret chats off a phone, and may find a way back to them there. */
export async function leave(life: Life, side: Side): Promise<string> {
  if (side.phones.length === 1) await letIn(life, side);
  const phone = pick(life.roll, side.phones);
  if (side.phones.length === 1 || !(await reconnect(life, [phone]))) return 'nothing';
  const outcome = await life.people.outcome(phone.identity.ownDevices.leave());
  putOut(life, side, [phone]);
  return `${nameOf(phone)} leaves: ${outcome}`;
}

async function saveKey(life: Life, side: Side): Promise<string> {
  const phone = pick(life.roll, side.phones);
  if (!(await reconnect(life, [phone]))) return 'nothing';
  const { recovery } = phone.identity;
  const shown = await life.people.outcome(recovery.show());
  const saved = await life.people.outcome(recovery.save());
  if (shown && saved === 'saved') side.code = shown.code;
  return `${nameOf(phone)} saves a recovery key: ${saved}`;
}

async function restoreWithKey({ people, roll }: Life, side: Side, phone: Phone): Promise<boolean> {
  const removeOthers = side.phones.length === PHONES_MAX || roll(2) === 0;
  phone.person.answer = async ({ kind }) => (kind === 'restore' ? { removeOthers } : true);
  const restored = await people.outcome(phone.identity.restore({ code: side.code! }));
  if (restored.kind !== 'ok') throw new Error(`${nameOf(phone)} isn’t restored: ${JSON.stringify(restored)}`);
  return removeOthers;
}

async function restore(life: Life, side: Side): Promise<string> {
  if (!side.code || !(await reconnect(life, side.phones))) return 'nothing';
  const phone = await newcomer(life, side);
  if (await restoreWithKey(life, side, phone)) putOut(life, side, side.phones);
  side.phones.push(phone);
  await lookInto(life, phone);
  return `${nameOf(phone)} is restored beside ${side.phones.length - 1}`;
}

/**
 * The friend’s phones learn about the person’s keys, and the friend accepts them. A phone that sees neither the keys
 * before a fresh start nor any that they vouched for can’t read what was written under them.
 */
export async function tellFriend(life: Life, side: Side): Promise<void> {
  const { phones } = life.sides.find((other) => other !== side)!;
  await reconnect(life, phones);
  for (const phone of phones) {
    await life.people.outcome(phone.identity.contacts.fetch(side.phones[0]!.id, { anew: true }));
    lookAt(life, phone);
  }
}

/** A fresh start has taken effect, which leaves only this phone. Others keep what they have if nobody vouched for it. */
export async function hasStartedFresh(life: Life, side: Side, phone: Phone, keeps = false): Promise<void> {
  side.freshAt = life.written.length;
  delete side.code;
  putOut(
    life,
    side,
    side.phones.filter((other) => other !== phone),
    keeps,
  );
  side.phones = [phone];
  await tellFriend(life, side);
}

async function startFresh(life: Life, side: Side): Promise<string> {
  const phone = pick(life.roll, side.phones);
  if (!(await reconnect(life, side.phones))) return 'nothing';
  await tellFriend(life, side);
  await claimChanges(life, phone);
  const started = await life.people.outcome(phone.identity.ownDevices.startFresh());
  if (!started.ok) return `${nameOf(phone)} doesn’t start fresh: ${started.refused}`;
  await hasStartedFresh(life, side, phone);
  return `${nameOf(phone)} starts fresh`;
}

/**
 * Starts fresh on a new phone, which takes days, in which the person may find another way in, or all their other phones
 * are `away`.
 */
export async function startFreshSlowly(life: Life, side: Side, away = false): Promise<string> {
  const { people, roll } = life;
  if (side.phones.length === PHONES_MAX || !(await reconnect(life, side.phones))) return 'nothing';
  const [host] = side.phones as [Phone];
  for (const other of side.phones) await claimChanges(life, other);
  const [left] = side.out.filter((gone) => hasLeft(gone.phone));
  if (left) side.out = side.out.filter((gone) => gone !== left);
  const phone = left ? await comeBack(life, left.phone) : await signIn(life, host.account);
  await people.outcome(phone.identity.ownDevices.startFresh());
  await pass(people, roll(3) * DAY_MS);
  const way = away ? 'waits' : pick(roll, ['is let in', side.code ? 'uses the key' : 'is let in', 'waits']);
  if (away) for (const other of side.phones) other.cut();
  if (way === 'waits') await tellFriend(life, side);
  else {
    if (way === 'is let in') await people.letIn(host, phone);
    else if (await restoreWithKey(life, side, phone)) putOut(life, side, side.phones);
    side.phones.push(phone);
    await lookInto(life, phone);
  }
  await pass(people, 4 * DAY_MS);
  if (way === 'waits') {
    await hasStartedFresh(life, side, phone, true);
    life.missed.set(phone.kept, new Set(from(0, lastFreshAt(life))));
  }
  return `${nameOf(phone)} asks for a fresh start and ${way}`;
}

export const phoneSteps: readonly ((life: Life, side: Side) => Promise<string>)[] = [
  letIn,
  putOutBy('remove'),
  putOutBy('lostOrStolen'),
  // Twice as likely, as some faults show only after several.
  putOutBy('lostOrStolen'),
  saveKey,
  restore,
  startFresh,
  startFreshSlowly,
];
