import { expect, test } from 'vitest';
import { bent } from '../../../e2e/doubles/damage';
import { createFakeSecureStore } from '../../../platform/doubles/secureStore';
import { letIn } from '../doubles/linking';
import { createPhones } from '../doubles/phones';
import { saveRecoveryKey } from '../doubles/restoring';
import type { SecretVaultRecord } from '../record';
import { accountKey } from '../storeKeys';

test('whatever a server says of the account, this device keeps its identity, and nothing throws', async () => {
  const { phone } = createPhones();
  const [ana, tablet] = [phone('ana'), phone('ana', 'Tablet')];
  await ana.setUp();
  await ana.publish(await ana.vault.upgradeV2('ana'));
  const before = (await ana.store.get(accountKey('ana')))!;
  const { aikSk, hk } = JSON.parse(before) as SecretVaultRecord;
  await letIn(ana, tablet);
  await saveRecoveryKey(tablet);
  const foreign = createPhones().phone('ana');
  await foreign.setUp();
  const { aikPub, epoch } = (await phone(
    'ana',
    'Old',
    createFakeSecureStore({ [accountKey('ana')]: before }),
  ).vault.ownHead('ana'))!;
  const honest = [
    ana.pageOf('ana', { aikPub, sinceEpoch: epoch }),
    ana.pageOf('ana', {}),
    foreign.pageOf('ana', {}),
  ];
  for (const [i, page] of honest.entries()) {
    for (const lie of [page, ...bent(page, 60, i)]) {
      const store = createFakeSecureStore({ [accountKey('ana')]: before });
      const { vault } = phone('ana', 'Phone', store);
      await vault.applyOwnPage('ana', lie);
      const record = JSON.parse((await store.get(accountKey('ana')))!) as SecretVaultRecord;
      const holder = [record, ...(record.retired ?? [])].find((one) => one.aikSk === aikSk);
      expect(holder?.hk?.current, JSON.stringify(lie)).toEqual(hk!.current);
    }
  }
});
