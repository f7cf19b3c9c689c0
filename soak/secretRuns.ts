// Two people use their secret chats for months, on up to three phones each, while connections break, apps restart, and
// phones come and go. In the end every phone that may read a message shows it exactly once, and no other phone does.
import { pageSizesIn } from '../practice-server/secret/secretRecords';
import { pick, seededDice } from '../src/platform/doubles/dice';
import { createPeople, type Phone } from '../src/secretchat/doubles/people';
import { certifiedView } from '../src/secretchat/sync/syncState';
import { MAX_RESYNC_CUTS } from '../src/vocabulary/chat/history';
import { DAY_MS } from '../src/vocabulary/dates/calendar';
import {
  type Life,
  leave,
  lookAt,
  lookInto,
  nameOf,
  pass,
  peerOf,
  phoneSteps,
  reconnect,
  type Side,
} from './secretPhones';
import { troubles } from './secretTroubles';

const STEPS = 18;
const PATIENCE_STEPS = 400;
const PAUSES_MS = [0, 20, 200, 3000, 70_000, 700_000, DAY_MS, 20 * DAY_MS];
/** Longer than any chat: what is corrected while a phone is away shows there later only if the newest page holds it. */
const CORRECTED_PAGE = 50;
/** Longer than the app’s list of possible gaps, so that a page can reach back beyond all of them. */
const COMMUTED_PAGE = MAX_RESYNC_CUTS + 4;

/** What a phone may show in place of a message from before a fresh start that it missed. */
const SHUT: readonly string[] = ['[earlier]', '[forgotten]', '[not-for-device]', '[no-key]'];

/** Alerts and warnings that say what people did themselves, or that a message was long on its way. */
const HONEST: readonly string[] = ['keys-changed', 'removed-device', 'skew'];

export interface SecretRunReport {
  readonly complaints: readonly string[];
  readonly diary: readonly string[];
}

export async function runSecretChats(seed: number): Promise<SecretRunReport> {
  const diary: string[] = [];
  try {
    return { complaints: await live(seed, diary), diary };
  } catch (error) {
    return { complaints: [String((error as Error).stack)], diary };
  }
}

async function live(seed: number, diary: string[]): Promise<readonly string[]> {
  const roll = seededDice(seed);
  const people = createPeople();
  // Short pages, where nothing speaks against them, so that much comes in several.
  const messages = pick(roll, [2, 2, 2, CORRECTED_PAGE, CORRECTED_PAGE, CORRECTED_PAGE, COMMUTED_PAGE]);
  Object.assign(pageSizesIn(people.world), { rosters: 2, messages });
  const phones = [await people.settled('Ada'), await people.settled('Ben')];
  const sides: readonly Side[] = phones.map((phone) => ({ phones: [phone], out: [], freshAt: 0 }));
  const life: Life = {
    people,
    roll,
    sides,
    written: [],
    missed: new WeakMap(),
    unseen: new WeakMap(),
    strangers: new WeakMap(),
  };
  for (const phone of phones) await lookInto(life, phone);

  const steps: readonly (() => string | Promise<string>)[] = [
    () => {
      const phone = anyPhone(life);
      phone.cut();
      return `${nameOf(phone)} loses its line`;
    },
    () => {
      const phone = anyPhone(life);
      phone.cut();
      phone.connect();
      return `${nameOf(phone)} has a new line`;
    },
    // Mostly those of one person, so that much happens to them.
    ...phoneSteps.map((step) => () => step(life, sides[roll(4) === 0 ? 1 : 0]!)),
  ];
  // Only a few kinds in each run, so that each happens again and again.
  const habits = [() => restart(life), ...Array.from({ length: 3 }, () => pick(roll, steps))];
  // Not in every run, so that the others stay as they were.
  if (seed % 5 === 2) habits.push(() => leave(life, sides[0]!));
  if (seed % 4 === 1) habits.push(...troubles.map((step) => () => step(life, sides[0]!)));
  if (messages === CORRECTED_PAGE) habits.push(() => correct(life));
  if (messages === COMMUTED_PAGE) habits.push(() => commute(life));
  for (let step = 0; step < STEPS; step++) {
    diary.push(await (roll(3) === 0 ? write(life, anyPhone(life)) : pick(roll, habits)()));
    await pass(people, pick(roll, PAUSES_MS));
  }

  return complaintsAtLast(life);
}

/** Everybody comes back and says a last word; then all of them have time to read. */
async function complaintsAtLast(life: Life): Promise<readonly string[]> {
  const { people, sides } = life;
  const all = sides.flatMap(({ phones }) => phones);
  const everybody = [...all, ...sides.flatMap(({ out }) => out.map(({ phone }) => phone))];
  for (const phone of everybody) {
    phone.cut();
    phone.connect();
  }
  await people.clock.advance(1000);
  for (const phone of everybody) phone.chats.threads.open(peerOf(life, phone));
  let silent: readonly Phone[] = all;
  const complaints = () => [
    ...silent.map((phone) => `${nameOf(phone)} can’t write: ${phone.chats.sendBlock(peerOf(life, phone))}`),
    ...all.flatMap((phone) => complaintsOf(life, phone)),
    ...leaks(life),
  ];
  for (let step = 0; step < PATIENCE_STEPS && complaints().length > 0; step++) {
    const refusals = await Promise.all(silent.map((phone) => say(life, phone)));
    silent = silent.filter((_, at) => refusals[at]);
    await people.clock.advance(1000);
    for (const phone of all) {
      lookAt(life, phone);
      phone.chats.threads.loadOlder(peerOf(life, phone));
    }
  }
  return complaints().length > 0 ? complaints() : unasked(life);
}

const anyPhone = ({ roll, sides }: Life): Phone => pick(roll, pick(roll, sides).phones);

function startAnew({ people }: Life, phone: Phone): Phone {
  phone.end();
  return people.phone(phone.account, phone.kept);
}

function restart(life: Life): string {
  const side = pick(life.roll, life.sides);
  const phone = pick(life.roll, side.phones);
  const again = startAnew(life, phone);
  side.phones = side.phones.map((one) => (one === phone ? again : one));
  return `${nameOf(phone)} starts anew`;
}

/** Returns why the phone can’t write, or null. */
async function say(life: Life, phone: Phone): Promise<string | null> {
  const { written } = life;
  const text = `${written.length + 1} by ${nameOf(phone)}`;
  written.push(text);
  // `send` resolves at once, with the reason, only if the phone can’t write now.
  const refusal = await atOnce(phone.chats.sending.send(peerOf(life, phone), text));
  if (refusal) written.splice(written.indexOf(text), 1);
  return refusal;
}

async function write(life: Life, phone: Phone): Promise<string> {
  const refusal = await say(life, phone);
  return refusal ? `${nameOf(phone)} can’t write: ${refusal}` : `writes ${life.written.at(-1)}`;
}

/** A phone is connected only for a moment each day, and its chat stays closed. On the first day it misses a message. */
async function commute(life: Life): Promise<string> {
  const { people, roll, sides, written } = life;
  if (written.length > COMMUTED_PAGE) return 'nothing';
  const [phone, friend] = sides.map(({ phones }) => pick(roll, phones)) as [Phone, Phone];
  if (!(await reconnect(life, [phone, friend]))) return 'nothing';
  for (let day = 0; day < COMMUTED_PAGE + 2; day++) {
    await write(life, friend);
    await people.clock.advance(500);
    phone.cut();
    if (day === 0) await write(life, friend);
    await people.clock.advance(500);
    phone.connect();
    await people.clock.advance(500);
  }
  return `${nameOf(phone)} is rarely connected`;
}

/** Only on the phone that wrote the message: of two corrections made at the same time, either may win. */
async function correct(life: Life): Promise<string> {
  const { written } = life;
  const phone = anyPhone(life);
  const peerId = peerOf(life, phone);
  const rows = phone.chats.state.byPeer.get(peerId)?.messages ?? [];
  const row = rows.find(({ body }) => body.endsWith(`by ${nameOf(phone)}`) && written.includes(body));
  if (!row) return 'nothing';
  const text = `${row.body.split(' ')[0]}. corrected by ${nameOf(phone)}`;
  const edited = phone.chats.editing.edit(peerId, row.id, text);
  if (await atOnce(edited)) return 'nothing';
  written[written.indexOf(row.body)] = text;
  return `corrects ${text}`;
}

/** The reason for a refusal that comes at once; null while the action is still running. */
const atOnce = <T>(done: Promise<T>): Promise<T | null> =>
  Promise.race([done, Promise.resolve().then(() => Promise.resolve(null))]);

function complaintsOf(life: Life, phone: Phone): string[] {
  const { written } = life;
  const peerId = peerOf(life, phone);
  const missed = life.missed.get(phone.kept) ?? new Set();
  const all = phone.reads(peerId);
  const reads = missed.size > 0 ? all.filter((text) => !SHUT.includes(text)) : all;
  return [
    ...(all.length < written.length ? [`shows ${all.length} of ${written.length} messages`] : []),
    ...written
      .filter((text, at) => !missed.has(at) && !reads.includes(text))
      .map((text) => `doesn’t show "${text}"`),
    ...reads.filter((text, at) => reads.indexOf(text) !== at).map((text) => `shows "${text}" twice`),
    ...reads.filter((text) => !written.includes(text)).map((text) => `shows ${text}`),
    ...phone.chats.state.pending.map(
      ({ text, state, reason }) => `still has "${text}": ${state} ${reason ?? ''}`,
    ),
    ...accusations(life, phone).map((what) => `accuses the server: ${what}`),
  ].map((complaint) => `${nameOf(phone)} ${complaint}`);
}

/** Once the apps have started anew, they still ask about each device of which the person has not said that they know it. */
async function unasked(life: Life): Promise<readonly string[]> {
  const phones = life.sides.flatMap((side) => side.phones).map((phone) => startAnew(life, phone));
  await life.people.clock.advance(3000);
  return phones.flatMap((phone) => {
    const { added, vault } = phone.identity.state;
    const strangers = life.strangers.get(phone.kept);
    const isForgotten = (sdId: string) =>
      strangers?.has(sdId) && !added.some((device) => device.sdId === sdId);
    return (certifiedView(vault)?.devices ?? [])
      .filter(({ sdId }) => isForgotten(sdId))
      .map(({ sdId }) => `${nameOf(phone)} no longer asks about ${sdId.slice(0, 4)}`);
  });
}

/** What the phone holds against the server, which is honest. */
function accusations(life: Life, phone: Phone): string[] {
  const { id, identity, chats, kept } = phone;
  const peerId = peerOf(life, phone);
  const { vault, contacts, notices, alerts } = identity.state;
  const isUnseen = (text: string) => !!life.unseen.get(kept)?.has(life.written.indexOf(text));
  const rows = chats.state.byPeer.get(peerId)?.messages ?? [];
  return [
    ...(vault?.kind === 'device' && vault.red ? ['own devices'] : []),
    ...(contacts.get(peerId)?.state === 'tampered' ? ['the friend’s devices'] : []),
    ...notices.flatMap(({ notice }) =>
      'event' in notice && notice.event.kind === 'tampered' ? [notice.event.reason] : [],
    ),
    ...alerts.map(({ kind }) => kind).filter((kind) => !HONEST.includes(kind)),
    ...rows.flatMap(({ fromUserId, body, secretRow }) =>
      secretRow.warnings.filter(
        (warning) =>
          !HONEST.includes(warning) && !(warning === 'audience' && fromUserId === id && isUnseen(body)),
      ),
    ),
  ];
}

function leaks(life: Life): string[] {
  const { sides, written } = life;
  return sides.flatMap(({ out }) =>
    out.flatMap(({ phone, before }) =>
      phone
        .reads(peerOf(life, phone))
        .filter((text) => written.includes(text) && !before.includes(text))
        .map((text) => `${nameOf(phone)} reads "${text}", though it was taken out before`),
    ),
  );
}
