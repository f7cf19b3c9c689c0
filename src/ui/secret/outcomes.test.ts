import { expect, test } from 'vitest';
import { secretsOf } from '../../../practice-server/secret/secretRecords';
import { createPeople } from '../../secretchat/doubles/people';
import { certifiedView } from '../../secretchat/sync/syncState';
import { freshMessage, removalMessage } from './outcomes';

test('a phone that distrusts its server tells of a fresh start, too, if the answer got lost', async () => {
  const people = createPeople();
  const ada = await people.settled('Ada');
  const { identity } = ada;
  const { identities } = secretsOf(ada.account);
  const backup = identities.map((one) => ({ ...one, chain: [...one.chain] }));
  await people.letIn(ada);
  ada.cut();
  identities.splice(0, identities.length, ...backup);
  ada.connect();
  await people.until('it distrusts the server', () => !certifiedView(identity.state.vault));
  people.lies.lie('secret-result', () => {
    ada.cut();
    return [];
  });
  const { fate } = freshMessage(await people.outcome(identity.ownDevices.startFresh()), identity.get());
  people.lies.behave();
  ada.connect();
  await people.until('the person is told', () => fate!(identity.get())?.startsWith('Started fresh'));
});

test('a stolen phone that somebody else takes off the list while the report waits still has the keys', async () => {
  const people = createPeople();
  const ada = await people.settled('Ada');
  const [stolen, tablet] = [await people.letIn(ada), await people.letIn(ada)];
  const { identity } = ada;
  const { sdId, aikPub } = certifiedView(stolen.identity.state.vault)!;
  ada.cut();
  const outcome = await people.outcome(identity.ownDevices.lostOrStolen([sdId]));
  const { fate } = removalMessage(outcome, [sdId], 'Done', aikPub);
  expect(await people.outcome(tablet.identity.ownDevices.remove(sdId))).toBe('ok');
  ada.connect();
  await people.until('it is off the list', () => identity.own.lists(sdId) === false);
  expect(fate!(identity.get())).toBeNull();
  expect(await people.outcome(identity.ownDevices.lostOrStolen([sdId]))).toBe('stale');
});
