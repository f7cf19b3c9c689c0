import { expect, test } from 'vitest';
import { createPeople } from '../doubles/people';
import { certifiedView } from './syncState';

test('a new device reads what was written under older keys, and no device goes on sending', async () => {
  const people = createPeople();
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  await people.until('both lists are of version 2', () =>
    [ada, ben].every(({ identity }) => certifiedView(identity.state.vault)?.v2),
  );
  void ben.chats.sending.send(ada.id, 'written long ago');
  await people.until('it is read', () => ada.reads(ben.id).length === 1);
  // Removing a recovery key gives the account a new hidden key.
  for (let key = 0; key < 2; key++) {
    await people.outcome(ada.identity.recovery.show());
    expect(await people.outcome(ada.identity.recovery.save())).toBe('saved');
    expect(await people.outcome(ada.identity.recovery.remove())).toBe('ok');
  }
  // No other device adds wraps for the new hidden key to old messages.
  people.lies.lie('secret-backfill-page', () => []);
  const [tablet, laptop] = [await people.letIn(ada), await people.letIn(ada)];
  laptop.chats.threads.open(ben.id);
  await people.until('it reads', () => laptop.reads(ben.id).join() === 'written long ago');

  // By removing the tablet, the laptop makes a new hidden key; it has learnt the older ones by then.
  const { sdId } = certifiedView(tablet.identity.state.vault)!;
  expect(await people.outcome(laptop.identity.ownDevices.remove(sdId))).toBe('ok');
  laptop.cut();
  laptop.connect();
  await people.clock.advance(300_000);
  const before = [ada.wire.length, laptop.wire.length];
  await people.clock.advance(600_000);
  expect([ada.wire.length, laptop.wire.length]).toEqual(before);
});

test('a device that was let in while another one saved a recovery key can let in others', async () => {
  const people = createPeople();
  const ada = await people.settled('Ada');
  const other = await people.letIn(ada);
  let newest = ada;
  for (let key = 0; key < 2; key++) {
    const newcomer = people.phone(ada.account);
    newcomer.person.answer = async ({ kind }) => {
      if (kind !== 'join') return true;
      await other.identity.recovery.show();
      return (await other.identity.recovery.save()) === 'saved';
    };
    await people.letIn(newest, newcomer);
    await people.clock.advance(1000);
    newest = newcomer;
  }
  await people.letIn(newest);
});
