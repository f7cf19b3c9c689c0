import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { loadAsBuilt } from '../scripts/loadAsBuilt';
import { wholeNumber } from '../scripts/wholeNumber';

const load = <T>(file: string) => loadAsBuilt<T>(resolve(import.meta.dirname, file));

const { values } = parseArgs({
  options: { seed: { type: 'string' }, faults: { type: 'string' }, secret: { type: 'string' } },
});
const seed = wholeNumber('--seed', values.seed, Date.now() % 1_000_000);
const faults = wholeNumber('--faults', values.faults, 1000);
console.info = console.warn = () => {};

const secretRuns = wholeNumber('--secret', values.secret, 0);
if (secretRuns > 0) {
  const { runSecretChats } = await load<typeof import('./secretRuns')>('secretRuns.ts');
  for (let run = 0; run < secretRuns; run++) {
    const { complaints, diary } = await runSecretChats(seed + run);
    if (complaints.length === 0) continue;
    console.log([`Seed ${seed + run}:`, ...diary, '', ...complaints].join('\n'));
    process.exit(1);
  }
  console.log(`All is well after ${secretRuns} runs from seed ${seed}.`);
  process.exit(0);
}

const { soakAll } = await load<typeof import('./parts')>('parts.ts');

console.log(`${faults} faults with seed ${seed}`);
const { complaints, diary, deeds } = await soakAll({ seed, faults });
if (complaints.length > 0) {
  console.log([...diary.slice(-200), '', ...complaints].join('\n'));
  process.exit(1);
}
console.log(`All is well after ${deeds} deeds.`);
process.exit(0);
