import { expect, test } from 'vitest';
import { finishLetIn, letIn } from '../doubles/linking';
import { createPhones, type Phone } from '../doubles/phones';

async function approverAnd(...labels: readonly string[]) {
  const { phone, pass } = createPhones();
  const ana = phone('ana');
  await ana.setUp();
  await ana.publish(await ana.vault.upgradeV2('ana'));
  return { ana, pass, others: labels.map((label) => phone('ana', label)) };
}

const join = ({ vault }: Phone) => vault.joinBegin('ana', 'Tablet', 'android');
const TICKET = `p_${'A'.repeat(22)}`;

test('a device joins by a link, by a code on the approver’s screen, and by its own code scanned', async () => {
  const { ana, others } = await approverAnd('One', 'Two', 'Three');
  const [one, two, three] = others as [Phone, Phone, Phone];
  const byLink = await ana.vault.approveBegin('ana', { kind: 'link' });
  if (!('link' in byLink)) throw new Error('No link');
  const answer = await one.vault.joinFromLink('ana', byLink.link, 'One', 'android');
  expect(await ana.vault.approveExpectSession(one.line.sessionId)).toBe('ok');
  expect(await finishLetIn(ana, one, answer.hello)).toBeNull();
  // The person carried the link over themselves, so only the approver asks.
  expect(one.asked).toEqual([]);

  const byPair = await ana.vault.approveBegin('ana', { kind: 'pair', ticket: TICKET });
  if (!('pairQr' in byPair)) throw new Error('No code');
  expect(await two.vault.joinFromPair('ana', '{}', 'Two', 'android')).toBeNull();
  const paired = (await two.vault.joinFromPair('ana', byPair.pairQr, 'Two', 'android'))!;
  expect(paired.ticket).toBe(TICKET);
  await ana.vault.approveExpectSession(two.line.sessionId);
  expect(await finishLetIn(ana, two, paired.hello)).toBeNull();

  const { qr, sdId } = await join(three);
  const byScan = await ana.vault.approveBegin('ana', { kind: 'qr', raw: qr });
  if (!('offer' in byScan)) throw new Error('No offer');
  expect(byScan.toSdId).toBe(sdId);
  const hello = await three.vault.joinOffer(ana.line.sessionId, byScan.offer);
  expect(await finishLetIn(ana, three, hello!.hello)).toBeNull();
  expect(three.asked).toMatchObject([{ kind: 'join', approver: byScan.ownFingerprint }]);
  for (const phone of others) expect(await phone.sync()).toMatchObject({ state: { kind: 'certified' } });
});

test('a link that reached somebody else ends the run before anything is handed over', async () => {
  const { ana, others } = await approverAnd('Mine', 'Thief');
  const [mine, thief] = others as [Phone, Phone];
  const begun = await ana.vault.approveBegin('ana', { kind: 'link' });
  if (!('link' in begun)) throw new Error('No link');
  const stolen = await thief.vault.joinFromLink('ana', begun.link, 'Thief', 'android');
  const right = await mine.vault.joinFromLink('ana', begun.link, 'Mine', 'android');
  expect(await ana.vault.approveHello('thief', stolen.hello)).toMatchObject({ kind: 'ok', label: 'Thief' });
  // The server has not said yet which session used the link.
  expect(await ana.vault.approveConsent()).toBeNull();
  expect(await ana.vault.approveHello('mine', right.hello)).toEqual({ kind: 'compromised' });
  await expect(ana.vault.approveHello('mine', right.hello)).rejects.toThrow('no run');
});

test('guesses at the code get nowhere, and end the run', async () => {
  const { ana, others } = await approverAnd('One', 'Two');
  const [one, two] = others as [Phone, Phone];
  const { code } = await join(one);
  const begun = await ana.vault.approveBegin('ana', { kind: 'code', code });
  if (!('offer' in begun)) throw new Error('No offer');
  await join(two);
  // An offer made with another secret can't even be read.
  expect(await two.vault.joinOffer('ana', begun.offer)).toBeNull();
  const verdicts: string[] = [];
  for (const from of ['a', 'b', 'c', 'd']) {
    for (let i = 0; i < 6; i++) {
      const verdict = await ana.vault.approveHello(from, 'AgAA').catch((error: Error) => error);
      verdicts.push(verdict instanceof Error ? verdict.message : verdict.kind);
    }
  }
  expect(verdicts.indexOf('closed')).toBe(22);
  expect(verdicts.slice(23)).toEqual(['no run']);
});

test('a yes that comes too late hands nothing over, and a removed device joins again with new keys', async () => {
  const { ana, others, pass } = await approverAnd('One');
  const [one] = others as [Phone];
  ana.person.answer = async () => {
    pass(60_001);
    return true;
  };
  expect(await letIn(ana, one)).toBe('declined');
  ana.person.answer = async () => true;
  const { sdId } = await join(one);
  expect(await letIn(ana, one)).toBeNull();
  expect(await ana.publish(await ana.vault.removeDevice('ana', sdId))).toBeNull();
  // The device has not heard of its removal, and asks with the same keys.
  await expect(join(one)).rejects.toThrow('already certified');
  await one.sync();
  expect(await letIn(ana, one)).toBeNull();
  const state = await one.state();
  expect(state.kind === 'certified' && state.sdId !== sdId).toBe(true);
});
