// Runs storms: calls in real Chromium in which people come, go and lose connections at random. `npm run storms --
// 1-200` runs many, a single number repeats one. A page can open only some hundred connections, so each page runs a few
// storms.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const STORMS_A_PAGE = 6;

interface Report {
  readonly testResults: readonly {
    readonly assertionResults: readonly { readonly title: string; readonly status: string }[];
  }[];
}

/** Returns the numbers of the storms after which somebody didn't see or hear somebody else. */
function runStorms(seeds: readonly number[], reportFile: string): readonly number[] {
  rmSync(reportFile, { force: true });
  const reports = ['--reporter=default', '--reporter=json', `--outputFile.json=${reportFile}`];
  const { status } = spawnSync(
    'npx',
    ['vitest', 'run', '--project', 'browser', 'src/calls/mesh/meshStorm', '--silent', ...reports],
    { env: { ...process.env, VITE_MESH_SEEDS: `${seeds[0]}-${seeds.at(-1)}` }, stdio: 'inherit' },
  );
  if (status === 0) return [];
  try {
    const { testResults }: Report = JSON.parse(readFileSync(reportFile, 'utf8'));
    const results = testResults.flatMap(({ assertionResults }) => assertionResults);
    const calm = new Set(
      results.filter((r) => r.status === 'passed').map(({ title }) => Number(/\d+/.exec(title)?.[0])),
    );
    const failed = seeds.filter((seed) => !calm.has(seed));
    if (failed.length > 0) return failed;
  } catch {
    // The browser ended before it had written a report.
  }
  return seeds;
}

const [first = 1, last = first] = (process.argv[2] ?? '1-200').split('-').map(Number);
if (!(first <= last)) throw new Error('Which storms? One number, or two as in 1-200');
const all = Array.from({ length: last - first + 1 }, (_, at) => first + at);
const folder = mkdtempSync(join(tmpdir(), 'storms-'));
const failed: number[] = [];
while (all.length > 0) failed.push(...runStorms(all.splice(0, STORMS_A_PAGE), join(folder, 'report.json')));
rmSync(folder, { recursive: true });

if (failed.length === 0) console.log('Everybody found everybody.');
else {
  console.log('Somebody was missed. To see it again:');
  for (const seed of failed) console.log(`  npm run storms -- ${seed}`);
  process.exitCode = 1;
}
