// What thieves do to the secret chats of a person, what happens while apps are closed, and questions that are put off.
import { openSession } from '../practice-server/people/sessions';
import { secretsOf } from '../practice-server/secret/secretRecords';
import { pick } from '../src/platform/doubles/dice';
import { changeStored, type Phone } from '../src/secretchat/doubles/people';
import { keysInQuestion } from '../src/secretchat/sync/syncState';
import { DAY_MS } from '../src/vocabulary/dates/calendar';
import {
  claimChanges,
  hasStartedFresh,
  type Life,
  letIn,
  letInBy,
  lookInto,
  nameOf,
  pass,
  putOut,
  reconnect,
  type Side,
  sdIdOf,
  signIn,
  startFreshSlowly,
  tellFriend,
} from './secretPhones';

/**
 * Somebody stops a fresh start while the app that asked for it is closed. The person has to hear of that, also if the app
 * was updated or they signed in again meanwhile.
 */
async function stopFreshStart(life: Life, side: Side): Promise<string> {
  const { people, roll } = life;
  const stopper = pick(roll, side.phones);
  if (!(await reconnect(life, [stopper]))) return 'nothing';
  const { account, identity } = stopper;
  let phone = await signIn(life, account);
  void phone.identity.ownDevices.startFresh();
  // The app may end at any moment, also before it has heard from the server.
  const moment = roll(200);
  await people.clock.advance(moment);
  for (const closed of [false, true]) {
    phone.end();
    const { pendingReset } = secretsOf(account);
    if (!pendingReset) return 'nothing';
    await pass(people, roll(2) * DAY_MS);
    const { resetId, landsAt } = pendingReset;
    if (closed && !(await people.outcome(identity.veto(resetId, landsAt))))
      throw new Error('It isn’t stopped');
    // Earlier versions of the app didn't store when it takes effect.
    if (!closed && roll(2) === 0) await changeStored(phone, (record) => delete record.freshStart);
    const session = roll(2) === 0 ? openSession(people.world, account.id) : phone.kept.session;
    phone = people.phone(account, { ...phone.kept, session });
    await people.clock.advance(3000);
  }
  if (!phone.identity.state.resetStopped)
    throw new Error(`${nameOf(phone)} doesn’t tell that it was stopped`);
  side.out.push({ phone, before: [...life.written], keeps: false });
  return `${nameOf(stopper)} stops the fresh start that ${nameOf(phone)} asked for ${moment} ms before it ended`;
}

/** A stolen phone lets two others in. */
async function steal(life: Life, side: Side): Promise<readonly [own: Phone, stolen: Phone] | null> {
  if (side.phones.length === 1) await letIn(life, side);
  const [own, stolen] = side.phones;
  if (side.phones.length !== 2 || !own || !stolen || !(await reconnect(life, side.phones))) return null;
  for (let strangers = 0; strangers < 2; strangers++) await letInBy(life, side, stolen);
  return [own, stolen];
}

/** The person removes one of the devices that a stolen phone let in, and puts off the question about the other. */
async function removeStranger(life: Life, side: Side): Promise<string> {
  const [own, stolen] = (await steal(life, side)) ?? [];
  if (!own || !stolen) return 'nothing';
  const stranger = side.phones.at(-1 - life.roll(2))!;
  const outcome = await life.people.outcome(own.identity.ownDevices.lostOrStolen([sdIdOf(stranger)]));
  if (outcome !== 'ok') throw new Error(`${nameOf(stranger)} isn’t removed: ${outcome}`);
  putOut(life, side, [stranger]);
  delete side.code;
  return `${nameOf(own)} removes one of two that ${nameOf(stolen)} had let in`;
}

/** A stolen phone changes the keys. The person says that this was not them, and starts fresh, which shuts it out. */
async function shutThiefOut(life: Life, side: Side): Promise<string> {
  const { people } = life;
  const [own, stolen] = (await steal(life, side)) ?? [];
  if (!own || !stolen) return 'nothing';
  const { alerts, ownDevices } = own.identity;
  await claimChanges(life, own);
  await tellFriend(life, side);
  const stranger = side.phones.at(-1)!;
  const changed = await people.outcome(stolen.identity.ownDevices.lostOrStolen([sdIdOf(stranger)]));
  if (changed !== 'ok') throw new Error(`${nameOf(stolen)} doesn’t change the keys: ${changed}`);
  putOut(life, side, [stranger]);
  const asked = () => keysInQuestion(own.identity.state.vault);
  await people.until('it is asked', () => people.isReady(own) && asked());
  await people.outcome(alerts.answerKeysChanged(false, asked()!));
  const started = await people.outcome(ownDevices.startFresh());
  if (!started.ok || started.landsAt) throw new Error(`${nameOf(stolen)} can stop the fresh start`);
  await hasStartedFresh(life, side, own);
  return `${nameOf(own)} shuts ${nameOf(stolen)} out, which had changed the keys`;
}

/**
 * A thief who knows only the password starts fresh while the person's phones are away, and then lets one of these in. It
 * must hand over nothing that was written before. In the end the person shuts the thief out.
 */
async function stealPassword(life: Life, side: Side): Promise<string> {
  const { people, roll, sides, written } = life;
  if (
    !(await reconnect(
      life,
      sides.flatMap(({ phones }) => phones),
    ))
  )
    return 'nothing';
  const own = pick(roll, side.phones);
  const friend = sides.find((other) => other !== side)!.phones[0]!;
  await tellFriend(life, side);
  for (const phone of side.phones) {
    await claimChanges(life, phone);
    phone.cut();
  }
  let thief = people.phone(own.account);
  await people.until('the thief is signed in', () => thief.identity.state.ownSettled);
  await people.outcome(thief.identity.ownDevices.startFresh());
  await pass(people, 4 * DAY_MS);
  await people.until('the thief has started fresh', () => people.isReady(thief));
  await people.outcome(friend.identity.contacts.fetch(own.id, { anew: true }));
  // Another walk may have begun, during which the phone says that it is loading.
  await people.until('the friend is warned', () => friend.chats.sendBlock(own.id) === 'peer-changed');
  // The thief claims the old hidden keys, in order to be given them.
  thief.end();
  await changeStored(own, ({ ownPin: { heldRosters } }) =>
    changeStored(thief, ({ ownPin }) => Object.assign(ownPin, { heldRosters })),
  );
  thief = people.phone(own.account, thief.kept);
  await people.until('the thief is back', () => people.isReady(thief));
  own.connect();
  const isDisplaced = ({ identity: { state } }: Phone) =>
    state.ownSettled && state.vault?.kind === 'device' && state.vault.displaced;
  await people.until('the person is warned', () => isDisplaced(own));
  await people.letIn(thief, own);
  await hasStartedFresh(life, side, own, true);
  await lookInto(life, own);
  thief.chats.threads.open(friend.id);
  for (let minute = 0; minute < 3; minute++) {
    await people.clock.advance(60_000);
    thief.chats.threads.loadOlder(friend.id);
  }
  const loot = thief.reads(friend.id).filter((text) => written.includes(text));
  if (loot.length > 0) throw new Error(`The thief reads ${loot.join()}`);
  const asked = keysInQuestion(own.identity.state.vault);
  if (!asked) throw new Error(`${nameOf(own)} isn’t asked about the thief’s keys`);
  await people.outcome(own.identity.alerts.answerKeysChanged(false, asked));
  const started = await people.outcome(own.identity.ownDevices.startFresh());
  if (!started.ok || started.landsAt) throw new Error('The thief can stop the fresh start');
  await hasStartedFresh(life, side, own);
  thief.end();
  return `${nameOf(own)} is let in by a thief and shuts them out`;
}

/** The person says on one phone that they know a device that another one let in. All other questions are put off. */
async function answerAboutDevice({ people, roll, strangers }: Life, { phones }: Side): Promise<string> {
  const { identity, kept } = pick(roll, phones);
  const { added } = identity.state;
  if (added.length === 0) return 'nothing';
  const { sdId } = pick(roll, added);
  await people.outcome(identity.others.answerAdded(sdId));
  strangers.get(kept)?.delete(sdId);
  return `knows ${sdId.slice(0, 4)}`;
}

export const troubles: readonly ((life: Life, side: Side) => Promise<string>)[] = [
  (life, side) => startFreshSlowly(life, side, true),
  letIn,
  stopFreshStart,
  removeStranger,
  shutThiefOut,
  stealPassword,
  answerAboutDevice,
];
