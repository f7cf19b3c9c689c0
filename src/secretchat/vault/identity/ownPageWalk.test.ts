import { expect, test } from 'vitest';
import { secretChats } from '../../../../practice-server/secret/secretChats';
import { SECRET_RESET_DELAY_MS } from '../../../e2e/limits';
import type { RosterPage } from '../../../e2e/roster/rosterTypes';
import { openAnyRoster } from '../../../e2e/roster/rosterV2';
import { letIn } from '../doubles/linking';
import { createPhones } from '../doubles/phones';
import { restore, saveRecoveryKey } from '../doubles/restoring';
import { UNLISTED_KEY_GRACE_MS } from './ownPageWalk';

/** Ana's phone with her identity, and the page of somebody else's identity that a dishonest server shows as hers. */
async function withImpostor() {
  const phones = createPhones();
  const ana = phones.phone('ana');
  await ana.setUp();
  const impostor = createPhones().phone('ana');
  await impostor.setUp();
  return { ...phones, ana, impostor, falsePage: impostor.pageOf('ana', {}) };
}

/** The page as if the chain had one more roster, which the server has yet to send. */
const unfinished = (page: RosterPage): RosterPage => ({
  ...page,
  more: true,
  current: { ...page.current!, epoch: page.current!.epoch + 1 },
});

test('a phone led onto a false chain returns to its own in the same walk, and learns there that it was removed', async () => {
  const { ana, phone, falsePage } = await withImpostor();
  const tablet = phone('ana', 'Tablet');
  await letIn(ana, tablet);
  const { sdId } = (await ana.state()) as { readonly sdId: string };
  expect(await tablet.publish(await tablet.vault.removeDevice('ana', sdId))).toBeNull();
  const pages = [unfinished(falsePage)];
  expect((await ana.sync((page) => pages.pop() ?? page)).decertified).toBe(true);
});

test('a recovery key on a false chain is never said to be lost', async () => {
  const { ana, impostor } = await withImpostor();
  for (const { publish, vault } of [ana, impostor]) await publish(await vault.upgradeV2('ana'));
  await saveRecoveryKey(impostor);
  const first = impostor.pageOf('ana', {});
  await saveRecoveryKey(impostor);
  const { aikPub, epoch } = first.current!;
  const next = impostor.pageOf('ana', { aikPub, sinceEpoch: epoch });
  const { sig } = first.entries[0]!;
  const pages = [unfinished(first), { ...next, entries: next.entries.map((entry) => ({ ...entry, sig })) }];
  await ana.sync((page) => pages.shift() ?? page);
  expect(await ana.state()).toMatchObject({ kind: 'certified' });
  expect(await ana.vault.nudge('ana')).toBeNull();
});

test('a phone that put its identity aside takes no other one, even if it asked for it, so that the old one can return', async () => {
  const { ana, falsePage } = await withImpostor();
  await ana.publish(await ana.vault.upgradeV2('ana'));
  const code = await saveRecoveryKey(ana);
  const { aikPub } = (await ana.vault.ownHead('ana'))!;
  await ana.sync(() => falsePage);
  // Neither the restore nor the fresh start reaches the server.
  expect(await restore({ ...ana, write: async () => null }, code)).toBe('ok');
  const request = (await ana.vault.resetIdentity('ana', ana.line, 'Phone', 'android'))!;
  const { roster, hash } = openAnyRoster(request);
  const current = { aikPub: roster.aikPub, epoch: 1, hash };
  await ana.sync(() => falsePage);
  await ana.sync(() => ({ userId: 'ana', entries: [request], current, more: false }));
  expect((await ana.sync()).state).toMatchObject({ kind: 'certified', aikPub });
});

test('an identity that lands after the phone gave it up is its own like any other, and survives a false page', async () => {
  const { phone, hub, clock, pass, falsePage } = await withImpostor();
  const fresh = phone('ana', 'New phone');
  const request = await fresh.vault.resetIdentity('ana', fresh.line, 'New phone', 'android');
  expect(await fresh.write('secret-identity-reset', request)).toBeNull();
  await fresh.vault.discardPending('ana');
  pass(SECRET_RESET_DELAY_MS);
  secretChats.tick!(hub, 0, clock.now());
  // The chain seems unfinished at first, so the phone pins the new identity before it can tell that it made it.
  const bends = [unfinished];
  await fresh.sync((page) => (page.chainAikPub ? page : (bends.pop()?.(page) ?? page)));
  expect((await fresh.sync()).state).toMatchObject({ kind: 'certified' });
  // Only the next page settles the change to it.
  await fresh.sync();
  await fresh.sync(() => falsePage);
  expect((await fresh.sync()).state).toMatchObject({ kind: 'certified' });
});

test('a fresh start that waits still brings its identity after another phone set out to let this one in and never did', async () => {
  const { ana, phone, hub, clock, pass } = await withImpostor();
  const fresh = phone('ana', 'New phone');
  const request = await fresh.vault.resetIdentity('ana', fresh.line, 'New phone', 'android');
  expect(await fresh.write('secret-identity-reset', request)).toBeNull();
  expect(await letIn({ ...ana, publish: async () => null }, fresh)).toBeNull();
  pass(UNLISTED_KEY_GRACE_MS + 1);
  expect(await fresh.sync()).toMatchObject({ decertified: true });
  pass(SECRET_RESET_DELAY_MS);
  secretChats.tick!(hub, 0, clock.now());
  expect((await fresh.sync()).state).toMatchObject({ kind: 'certified', sole: true });
});
