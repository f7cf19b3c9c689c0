import { expect, test } from 'vitest';
import { letIn } from './doubles/linking';
import { read, write } from './doubles/messages';
import { createPhones, type Phone } from './doubles/phones';

/** Two phones of Ana and one of Ben, who know one another; with rosters of version 2 unless told otherwise. */
async function people({ v2 = true } = {}) {
  const phones = createPhones();
  const [ana, tablet, ben] = [phones.phone('ana'), phones.phone('ana', 'Tablet'), phones.phone('ben')];
  for (const phone of [ana, ben]) {
    await phone.setUp();
    if (v2) await phone.publish(await phone.vault.upgradeV2(phone.userId));
  }
  await ana.follow('ben');
  expect(await letIn(ana, tablet)).toBeNull();
  await tablet.follow('ben');
  await ben.follow('ana');
  return { ...phones, ana, tablet, ben };
}

const sdIdOf = async (phone: Phone): Promise<string> => {
  const state = await phone.state();
  return state.kind === 'none' ? '' : state.sdId;
};

for (const v2 of [false, true]) {
  test(`a second device reads, and a removed one reads nothing new (${v2 ? 'version 2' : 'version 1'})`, async () => {
    const { ana, tablet, ben, clock } = await people({ v2 });
    expect(await tablet.state()).toMatchObject({ kind: 'certified', devices: [{}, {}] });
    const hello = await write(ben, 'ana', 'Hello to both', clock.now());
    for (const phone of [ana, tablet]) expect(await read(phone, 'ben', hello)).toBe('Hello to both');

    expect(await ana.publish(await ana.vault.removeDevice('ana', await sdIdOf(tablet)))).toBeNull();
    expect((await tablet.sync()).decertified).toBe(true);
    await ben.follow('ana');
    const later = await write(ben, 'ana', 'To one', clock.now());
    expect(await read(ana, 'ben', later)).toBe('To one');
    expect(await read(tablet, 'ben', later)).toMatch(/^\(/);
    expect(await tablet.vault.hkContext('ana')).toBeNull();
  });
}
