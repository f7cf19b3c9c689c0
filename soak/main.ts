import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { loadAsBuilt } from '../scripts/loadAsBuilt';

const load = <T>(file: string) => loadAsBuilt<T>(resolve(import.meta.dirname, file));

const { values } = parseArgs({
  options: { seed: { type: 'string' }, faults: { type: 'string' }, secret: { type: 'string' } },
});
const seed = Number(values.seed ?? Date.now() % 1_000_000);
const faults = Number(values.faults ?? 1000);
console.info = console.warn = () => {};

if (values.secret) {
  const { runSecretChats } = await load<typeof import('./secretRuns')>('secretRuns.ts');
  for (let run = 0; run < Number(values.secret); run++) {
    const { complaints, diary } = await runSecretChats(seed + run);
    if (complaints.length === 0) continue;
    console.log([`Seed ${seed + run}:`, ...diary, '', ...complaints].join('\n'));
    process.exit(1);
  }
  console.log(`All is well after ${values.secret} runs from seed ${seed}.`);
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
