// Two people use their secret chats on up to two phones each, while connections break, apps restart, and phones are
// added and removed. In the end every phone that may read a message shows it exactly once, and no other phone does.
import { pick, type Roll, seededDice } from '../src/platform/doubles/dice';
import { createPeople, type People, type Phone } from '../src/secretchat/doubles/people';
import { certifiedView } from '../src/secretchat/sync/syncState';

const STEPS = 25;
const PATIENCE_STEPS = 400;
const PAUSES_MS = [0, 20, 200, 3000, 70_000, 700_000];

interface Side {
  /** The phones that may read the chat. */
  phones: Phone[];
  readonly removed: { readonly phone: Phone; readonly before: readonly string[] }[];
}

export interface SecretRunReport {
  readonly complaints: readonly string[];
  readonly diary: readonly string[];
}

export async function runSecretChats(seed: number): Promise<SecretRunReport> {
  const roll = seededDice(seed);
  const people = createPeople();
  const diary: string[] = [];
  const written: string[] = [];
  const sides: Side[] = [
    { phones: [await people.settled('Ada')], removed: [] },
    { phones: [await people.settled('Ben')], removed: [] },
  ];
  const peerOf = (phone: Phone): string =>
    sides.find(({ phones }) => !phones.some(({ id }) => id === phone.id))!.phones[0]!.id;

  const steps: readonly (() => string | Promise<string>)[] = [
    ...[1, 2, 3, 4].map(() => () => write(roll, sides, written, peerOf)),
    () => correct(roll, sides, written, peerOf),
    () => {
      const phone = anyPhone(roll, sides);
      phone.cut();
      return `${nameOf(phone)} loses its line`;
    },
    () => {
      const phone = anyPhone(roll, sides);
      phone.cut();
      phone.connect();
      return `${nameOf(phone)} has a new line`;
    },
    () => {
      const side = pick(roll, sides);
      const phone = pick(roll, side.phones);
      phone.end();
      const again = people.phone(phone.account, phone.kept);
      side.phones = side.phones.map((one) => (one === phone ? again : one));
      return `${nameOf(phone)} starts anew`;
    },
    () => addPhone(people, pick(roll, sides)),
    () => removePhone(people, pick(roll, sides), written),
  ];
  for (let step = 0; step < STEPS; step++) {
    diary.push(await pick(roll, steps)());
    await people.clock.advance(pick(roll, PAUSES_MS));
  }

  const all = sides.flatMap(({ phones }) => phones);
  for (const phone of all) {
    phone.cut();
    phone.connect();
  }
  await people.clock.advance(1000);
  for (const phone of all) phone.chats.threads.open(peerOf(phone));
  const complaints = () => [
    ...all.flatMap((phone) => complaintsOf(phone, peerOf(phone), written)),
    ...leaks(sides, peerOf, written),
  ];
  for (let step = 0; step < PATIENCE_STEPS && complaints().length > 0; step++) {
    await people.clock.advance(1000);
    for (const { chats } of all) {
      for (const { state, clientNonce } of chats.state.pending)
        if (state === 'failed') chats.sending.retry(clientNonce);
    }
  }
  return { complaints: complaints(), diary };
}

/** Replaces the phone's connection and waits until it can send again. */
async function reconnect(people: People, phone: Phone): Promise<void> {
  phone.cut();
  phone.connect();
  await people.clock.advance(100);
  await people.until('it is back', () => people.isReady(phone));
}

const nameOf = ({ account, kept }: Phone): string =>
  `${account.displayName}’s ${kept.session.id.slice(0, 4)}`;
const anyPhone = (roll: Roll, sides: readonly Side[]): Phone => pick(roll, pick(roll, sides).phones);

async function write(
  roll: Roll,
  sides: readonly Side[],
  written: string[],
  peerOf: (phone: Phone) => string,
): Promise<string> {
  const phone = anyPhone(roll, sides);
  const text = `${written.length + 1} by ${nameOf(phone)}`;
  const sent = phone.chats.sending.send(peerOf(phone), text);
  // `send` resolves at once, with the reason, only if the phone can’t write now.
  const refusal = await atOnce(sent);
  if (refusal) return `${nameOf(phone)} can’t write: ${refusal}`;
  written.push(text);
  return `writes ${text}`;
}

/** Only on the phone that wrote the message: of two corrections made at the same time, either may win. */
async function correct(
  roll: Roll,
  sides: readonly Side[],
  written: string[],
  peerOf: (phone: Phone) => string,
): Promise<string> {
  const phone = anyPhone(roll, sides);
  const rows = phone.chats.state.byPeer.get(peerOf(phone))?.messages ?? [];
  const row = rows.find(({ body }) => body.endsWith(`by ${nameOf(phone)}`) && written.includes(body));
  if (!row) return 'nothing';
  const text = `${row.body.split(' ')[0]}. corrected by ${nameOf(phone)}`;
  const edited = phone.chats.editing.edit(peerOf(phone), row.id, text);
  if (await atOnce(edited)) return 'nothing';
  written[written.indexOf(row.body)] = text;
  return `corrects ${text}`;
}

/** The reason for a refusal that comes at once; null while the action is still running. */
const atOnce = <T>(done: Promise<T>): Promise<T | null> =>
  Promise.race([done, Promise.resolve().then(() => Promise.resolve(null))]);

async function addPhone(people: People, side: Side): Promise<string> {
  const [first] = side.phones;
  if (side.phones.length > 1) return 'nothing';
  await reconnect(people, first!);
  const phone = await people.letIn(first!);
  side.phones.push(phone);
  return `${nameOf(phone)} is let in`;
}

async function removePhone(people: People, side: Side, written: readonly string[]): Promise<string> {
  const [stays, goes] = side.phones;
  if (!stays || !goes) return 'nothing';
  await reconnect(people, stays);
  // The phone has to deliver its messages before it is removed.
  await reconnect(people, goes);
  await people.clock.advance(40_000);
  const sdId = certifiedView(goes.identity.state.vault)?.sdId;
  if (!sdId || goes.chats.state.pending.length > 0) return 'nothing';
  const outcome = await people.outcome(stays.identity.ownDevices.remove(sdId));
  if (outcome !== 'ok') return `${nameOf(goes)} stays: ${outcome}`;
  side.phones = [stays];
  side.removed.push({ phone: goes, before: [...written] });
  return `${nameOf(goes)} is taken out`;
}

function complaintsOf(phone: Phone, peerId: string, written: readonly string[]): string[] {
  const reads = phone.reads(peerId);
  const name = nameOf(phone);
  return [
    ...written.filter((text) => !reads.includes(text)).map((text) => `${name} doesn’t show "${text}"`),
    ...reads.filter((text, at) => reads.indexOf(text) !== at).map((text) => `${name} shows "${text}" twice`),
    ...reads.filter((text) => !written.includes(text)).map((text) => `${name} shows ${text}`),
    ...phone.chats.state.pending.map(
      ({ text, state, reason }) => `${name} still has "${text}": ${state} ${reason ?? ''}`,
    ),
  ];
}

function leaks(
  sides: readonly Side[],
  peerOf: (phone: Phone) => string,
  written: readonly string[],
): string[] {
  return sides.flatMap(({ removed }) =>
    removed.flatMap(({ phone, before }) =>
      phone
        .reads(peerOf(phone))
        .filter((text) => written.includes(text) && !before.includes(text))
        .map((text) => `${nameOf(phone)} reads "${text}", though it was taken out before`),
    ),
  );
}
