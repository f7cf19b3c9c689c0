import { expect, test } from 'vitest';
import { secretThreadsIn } from '../../../practice-server/secret/secretRecords';
import { createPeople, type Phone } from '../doubles/people';
import { certifiedView } from '../sync/syncState';

const people = createPeople();

const headOf = ({ identity }: Phone) => certifiedView(identity.state.vault)?.headHkId;

/** Gives the account a new hidden key, with which later devices read old messages. */
async function renewHiddenKey(phone: Phone): Promise<void> {
  const before = headOf(phone);
  await people.outcome(phone.identity.recovery.show());
  expect(await people.outcome(phone.identity.recovery.save())).toBe('saved');
  expect(await people.outcome(phone.identity.recovery.remove())).toBe('ok');
  expect(headOf(phone)).not.toBe(before);
}

/** How many messages a later device of Ada's could not read. */
const lackingOf = (ada: Phone): number =>
  [...secretThreadsIn(people.world).values()]
    .flatMap(({ messages }) => messages)
    .filter((message) => !JSON.stringify(message).includes(headOf(ada)!)).length;

test('every message gets a wrap for the newest hidden key, also when a newer key comes halfway through', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  await people.until('both lists are of version 2', () => headOf(ada) && headOf(ben));
  for (let at = 0; at < 60; at++) void ada.chats.sending.send(ben.id, `message ${at}`);
  await people.until('all is sent', () => ben.news.length === 60);
  const lacking = () => lackingOf(ada);

  people.lies.lie('secret-backfill-page', (page) => (page.cursor ? [page] : []));
  await renewHiddenKey(ada);
  await people.until('the newest are done', () => lacking() === 10);
  await people.clock.advance(20_000);
  await renewHiddenKey(ada);
  expect(lacking()).toBeGreaterThan(10);
  people.lies.behave();
  ada.cut();
  ada.connect();
  await people.until('all are done', () => lacking() === 0);
});
