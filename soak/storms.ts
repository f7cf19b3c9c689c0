// Runs many storms on the connections of a call, in real Chromium: `npm run storms -- 1-200`, or one again by its
// number. A page can make some hundred connections, so each takes a few storms only.
import { spawnSync } from 'node:child_process';

const STORMS_A_PAGE = 6;

const [first = 1, last = first] = (process.argv[2] ?? '1-200').split('-').map(Number);
let failed = 0;
for (let seed = first; seed <= last; seed += STORMS_A_PAGE) {
  const { status } = spawnSync(
    'npx',
    ['vitest', 'run', '--project', 'browser', 'src/calls/mesh/meshStorm', '--silent'],
    {
      env: { ...process.env, VITE_MESH_SEEDS: `${seed}-${Math.min(seed + STORMS_A_PAGE - 1, last)}` },
      stdio: 'inherit',
    },
  );
  if (status !== 0) failed++;
}
console.log(failed === 0 ? 'Everybody found everybody.' : `${failed} runs failed.`);
process.exit(failed === 0 ? 0 : 1);
