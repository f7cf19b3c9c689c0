import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { loadAsBuilt } from '../scripts/loadAsBuilt';
import { wholeNumber } from '../scripts/wholeNumber';

const { values } = parseArgs({ options: { seed: { type: 'string' }, rounds: { type: 'string' } } });
const seed = wholeNumber('--seed', values.seed, Date.now() % 1_000_000);
const rounds = wholeNumber('--rounds', values.rounds, 100_000);
const { fuzzAll } = await loadAsBuilt<typeof import('./parts')>(resolve(import.meta.dirname, 'parts.ts'));

console.log(`${rounds} rounds with seed ${seed}`);
const complaints = await fuzzAll({ seed, rounds });
console.log(complaints.length > 0 ? complaints.join('\n') : 'Nothing threw, took long or opened anything.');
process.exit(complaints.length > 0 ? 1 : 0);
