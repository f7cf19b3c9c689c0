import { spawnSync } from 'node:child_process';
import { join, resolve } from 'node:path';
import { wholeNumber } from '../scripts/wholeNumber';
import { seedPictures } from './media/seedPictures';
import { seed } from './seed';
import { seedWeek } from './seedWeek';
import { startPracticeServer } from './server';
import { createWorld } from './world';

const root = resolve(import.meta.dirname, '..');
// Not the project's own `dist`, from where a team's app may be served.
const pagesDir = join(import.meta.dirname, 'dist');
const port = wholeNumber('PORT', process.env.PORT, 8080);
const world = createWorld();
const accounts = seed(world);
seedWeek(world);

/** What to say when the port can't be used, by error code. */
const REFUSALS: Readonly<Record<string, string>> = {
  EADDRINUSE: `Something else uses port ${port}.`,
  EACCES: `The system keeps port ${port} for itself.`,
  ERR_SOCKET_BAD_PORT: `There is no port ${port}.`,
};

const server = await startPracticeServer({
  port,
  // Not HOST, which some systems set by themselves.
  host: process.env.PRACTICE_HOST,
  world,
  pagesDir,
  onMail: ({ to, purpose, path }) =>
    console.log(`Mail to ${to} (${purpose}): http://localhost:${server.port}${path}`),
}).catch((error: NodeJS.ErrnoException) => {
  const refusal = REFUSALS[error.code ?? ''];
  if (!refusal) throw error;
  const other = port >= 1024 && port < 65_535 ? port + 1 : 8080;
  console.error(`${refusal} Take another one: PORT=${other} npm start`);
  process.exit(1);
});

// Built only after the port is open, so that a port in use is reported at once. Requests that come in meanwhile wait.
console.log('Building the app…');
const build = [
  'node_modules/vite/bin/vite.js',
  'build',
  '--outDir',
  pagesDir,
  '--bypass-lock',
  '--logLevel',
  'warn',
];
const { status } = spawnSync(process.execPath, build, { cwd: root, stdio: 'inherit' });
if (status !== 0) process.exit(status ?? 1);

await seedPictures(server.hub);

console.log(`Rozerivu runs at http://localhost:${server.port}\n\nSign in as one of:`);
for (const { email, password } of accounts) console.log(`  ${email}  ${password}`);
console.log(`\nOr sign up with the invite code ${[...world.inviteCodes][0]}.`);
console.log(`Accounts, mails and sign-in codes: http://localhost:${server.port}/practice`);
