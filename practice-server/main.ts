import { resolve } from 'node:path';
import { seedPictures } from './media/seedPictures';
import { seed } from './seed';
import { startPracticeServer } from './server';
import { createWorld } from './world';

const port = Number(process.env.PORT ?? 8080);
const world = createWorld();
const accounts = seed(world);
const server = await startPracticeServer({
  port,
  host: process.env.HOST ?? '127.0.0.1',
  world,
  pagesDir: resolve(import.meta.dirname, '../dist'),
  onMail: ({ to, purpose, path }) =>
    console.log(`Mail to ${to} (${purpose}): http://localhost:${server.port}${path}`),
}).catch((error: NodeJS.ErrnoException) => {
  if (error.code !== 'EADDRINUSE') throw error;
  console.error(`Something else uses port ${port}. Take another one: PORT=${port + 1} npm start`);
  process.exit(1);
});

await seedPictures(server.hub);

console.log(`Rozerivu runs at http://localhost:${server.port}\n\nSign in as one of:`);
for (const { email, password } of accounts) console.log(`  ${email}  ${password}`);
console.log(`\nOr sign up with the invite code ${[...world.inviteCodes][0]}.`);
console.log(`Accounts, mails and sign-in codes: http://localhost:${server.port}/practice`);
