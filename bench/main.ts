import { fork } from 'node:child_process';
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

// The figures that the project promises: each is a ratio against a yardstick of the same run, so that it holds on any
// machine. `npm run bench -- NAME…` runs only those.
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

/** Runs a bench in a process of its own, so that memory and compiled code of the others don't change its figures. */
const figuresOf = (name: string): Promise<readonly Figure[]> =>
  new Promise((resolve, reject) => {
    // JSON would turn a NaN into null; so it stays NaN, and counts as over the limit.
    const bench = fork(import.meta.filename, [name], { serialization: 'advanced' });
    bench.once('message', (figures) => resolve(figures as Figure[]));
    bench.once('exit', (code) => reject(new Error(`${name} ended with ${code} and without figures`)));
  });

const isOver = ({ ratio, limit }: Figure) => ratio !== undefined && limit !== undefined && !(ratio <= limit);

async function runAll(named: readonly string[]): Promise<void> {
  const unknown = named.filter((name) => !Object.hasOwn(benches, name));
  if (unknown.length > 0) {
    console.error(`No such bench: ${unknown.join(', ')}. There are: ${Object.keys(benches).join(', ')}`);
    process.exit(2);
  }
  const chosen = Object.keys(benches).filter((name) => named.length === 0 || named.includes(name));
  const figures: Figure[] = [];
  for (const [at, name] of chosen.entries()) {
    console.error(`${at + 1} of ${chosen.length}: ${name}`);
    figures.push(...(await figuresOf(name)));
  }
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
}

const names = process.argv.slice(2);
if (process.send) {
  process.send(await benches[names[0]!]!());
  process.disconnect();
} else {
  await runAll(names);
}
