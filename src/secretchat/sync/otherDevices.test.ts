import { expect, test } from 'vitest';
import { createPeople, type Phone } from '../doubles/people';
import type { AddedDevice } from '../vault/types';
import { keepAlerts } from './otherDevices';
import { certifiedView } from './syncState';

test('nobody is nagged by a device that waits to be let in', async () => {
  const people = createPeople();
  const ada = await people.settled('Ada');
  const hear = (fromSession: string, until = 1) =>
    ada.identity.handle({
      type: 'secret-device-waiting',
      fromSession,
      sdId: fromSession,
      label: 'Tablet',
      platform: 'android',
      until,
    });
  const shown = () => ada.identity.state.waiting.map(({ fromSession }) => fromSession);
  hear('one');
  hear('two');
  expect(shown()).toEqual(['two', 'one']);
  hear('one', 0);
  hear('one');
  expect(shown()).toEqual(['one', 'two']);
  ada.identity.others.dismissWaiting('one');
  hear('one');
  expect(shown(), 'shown twice already').toEqual(['two']);
  hear('three');
  hear('four');
  expect(shown(), 'three sessions an hour').toEqual(['three', 'two']);
  await people.clock.advance(3_700_000);
  hear('one');
  expect(shown(), 'those of an hour ago are gone').toEqual(['one']);
});

test('a phone learns that another one has set up the secret chats meanwhile', async () => {
  const people = createPeople();
  const account = people.person('Ada');
  const [phone, tablet] = [people.phone(account), people.phone(account)];
  await people.until('both are signed in', () =>
    [phone, tablet].every(({ identity }) => identity.state.ownSettled),
  );
  expect(tablet.identity.state.status).toMatchObject({ hasIdentity: false });
  expect(await people.outcome(phone.identity.identity.setUp())).toBe('ok');
  await people.until('the tablet knows', () => tablet.identity.state.status?.hasIdentity);
});

test('of too many new devices those stay that the account still lists', () => {
  const added = Array.from(
    { length: 18 },
    (_, at): AddedDevice => ({ sdId: `d${at}`, label: '', platform: 'android', addedAt: at }),
  );
  const view = { kind: 'certified', devices: added.slice(10) } as unknown as Parameters<typeof keepAlerts>[1];
  expect(keepAlerts(added, view).map(({ sdId }) => sdId)).toEqual(
    [0, 1, 2, 3, 4, 5, 6, 7, 10, 11, 12, 13, 14, 15, 16, 17].map((at) => `d${at}`),
  );
});

test('a new device is told of even when the server answers nothing about the account', async () => {
  const people = createPeople();
  const ada = await people.settled('Ada');
  const tablet = await people.letIn(ada);
  await people.letIn(ada);
  await people.until('the tablet is told', () => tablet.identity.state.added.length === 1);
  tablet.end();
  people.lies.holdBack('secret-roster');
  const again = people.phone(tablet.account, tablet.kept);
  await people.until('it is told again', () => again.identity.state.added.length === 1);
});

test('of two new devices, the other one stays in question once one is removed with a change of keys', async () => {
  const people = createPeople();
  const ada = await people.settled('Ada');
  const [stolen, laptop] = [await people.letIn(ada), await people.letIn(ada)];
  laptop.cut();
  const strangers = [await people.letIn(stolen), await people.letIn(stolen)].map(
    ({ identity }) => certifiedView(identity.state.vault)!.sdId,
  );
  const asksAbout = (phone: Phone) => phone.identity.state.added.map(({ sdId }) => sdId).join();
  await people.until('it asks about both', () => asksAbout(ada) === strangers.join());
  expect(await people.outcome(ada.identity.ownDevices.lostOrStolen([strangers[0]!]))).toBe('ok');
  laptop.connect();
  for (const phone of [ada, laptop]) {
    await people.until('it asks with the new keys', () => asksAbout(phone) === strangers[1]);
    phone.end();
    const again = people.phone(phone.account, phone.kept);
    await people.until('it still asks', () => asksAbout(again) === strangers[1]);
  }
});
