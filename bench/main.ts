import { app } from './app';
import { call } from './call';
import { companyTime } from './companyTime';
import { direct } from './direct';
import { e2e } from './e2e';
import { files } from './files';
import { gateway } from './gateway';
import { markup } from './markup';
import type { Bench, Figure } from './measure';
import { mesh } from './mesh';
import { secretThread } from './secretThread';
import { thread } from './thread';
import { vault } from './vault';

// The figures the project stands by: each is a ratio against a yardstick of the same run, so that it
// holds on any machine. Name benches to run only those.
const benches: Readonly<Record<string, Bench>> = {
  app,
  call,
  companyTime,
  direct,
  e2e,
  files,
  gateway,
  markup,
  mesh,
  secretThread,
  thread,
  vault,
};

const named = process.argv.slice(2);
const unknown = named.filter((name) => !Object.hasOwn(benches, name));
if (unknown.length > 0) {
  console.error(`No such bench: ${unknown.join(', ')}. There are: ${Object.keys(benches).join(', ')}`);
  process.exit(2);
}

const figures: Figure[] = [];
const chosen = Object.entries(benches).filter(([name]) => named.length === 0 || named.includes(name));
for (const [at, [name, run]] of chosen.entries()) {
  console.error(`${at + 1} of ${chosen.length}: ${name}`);
  figures.push(...(await run()));
}

const isOver = ({ ratio, limit }: Figure) => ratio !== undefined && limit !== undefined && !(ratio <= limit);
console.table(
  figures.map((figure) => ({
    figure: figure.name,
    ratio: figure.ratio?.toFixed(2) ?? '',
    allowed: figure.limit ?? '',
    verdict: figure.limit === undefined ? 'stated' : isOver(figure) ? 'OVER' : 'ok',
    measured: figure.measured,
  })),
);
if (figures.some(isOver)) process.exitCode = 1;
