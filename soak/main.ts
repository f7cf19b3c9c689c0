import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { runnerImport } from 'vite';

// The app's own modules load only the way they are built.
const load = async <T>(file: string) => (await runnerImport<T>(resolve(import.meta.dirname, file))).module;

const { values } = parseArgs({ options: { seed: { type: 'string' }, faults: { type: 'string' } } });
const seed = Number(values.seed ?? Date.now() % 1_000_000);
const faults = Number(values.faults ?? 1000);
const { soakAll } = await load<typeof import('./parts')>('parts.ts');

console.info = console.warn = () => {};
console.log(`${faults} faults with seed ${seed}`);
const { complaints, diary, deeds } = await soakAll({ seed, faults });
if (complaints.length > 0) {
  console.log([...diary.slice(-200), '', ...complaints].join('\n'));
  process.exit(1);
}
console.log(`All is well after ${deeds} deeds.`);
process.exit(0);
