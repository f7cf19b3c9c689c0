import { dmKey, threadOf } from '../practice-server/chats/chatRecords';
import { append } from '../practice-server/chats/threads';
import { expect, keptOffline, shown, test } from './harness';
import { accountOf, act, back, button, field, open, say, tab } from './steps';

const outage = { expected: [/WebSocket connection to .* failed/, /ERR_CONNECTION_REFUSED/] };

test('messages, edits and searches made offline go on once the connection is back, even after a reload', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada', outage);
  const ben = await flow.signedIn('ben', outage);
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  await say(ada, 'Before');
  await shown(ben, 'Before').waitFor();
  await keptOffline(ada);
  const many = Array.from({ length: 55 }, (_, n) => `During, ${n + 1}`);
  await flow.outage(async () => {
    for (const text of ['Corrected', 'Corrected again']) {
      await act(ada, 'Before', 'Edit');
      await field(ada).fill(text);
      await button(ada, 'Save changes').click();
    }
    for (const text of many) await say(ada, text);
    await shown(ada, 'Waiting for connection…').waitFor();
    await say(ben, 'From the other side');
    await back(ben);
    await button(ben, 'Search all messages').click();
    await ben.getByRole('textbox', { name: 'Search all messages' }).fill('lunch');
    await button(ben, 'Try the search again').waitFor();
    await ada.reload();
    await shown(ada, 'Connecting…').waitFor();
  });
  await button(ben, /still on for lunch/).waitFor();
  const { messages } = threadOf(
    flow.server.world,
    dmKey(accountOf(flow, 'Ada').id, accountOf(flow, 'Ben').id),
  );
  const arrived = (pattern: RegExp) => messages.map(({ body }) => body).filter((body) => pattern.test(body));
  // The server gets them in several parts.
  await expect
    .poll(() => arrived(/^(Corrected|During)/), { timeout: 40_000 })
    .toEqual(['Corrected again', ...many]);
  await expect.poll(() => arrived(/^From/)).toEqual(['From the other side']);
});

test('a second window takes over unsent messages and drafts, the first can take over again, and the last one goes on', async ({
  flow,
}) => {
  const first = await flow.signedIn('ada', outage);
  const ben = await flow.signedIn('ben', outage);
  await open(ben, 'Ada');
  await open(first, 'Ben');
  await keptOffline(first);
  const second = await first.context().newPage();
  await flow.outage(async () => {
    await say(first, 'Written offline');
    await field(first).fill('Half a sentence');
    await second.goto(flow.address);
    await shown(first, 'Rozerivu is open in another window').waitFor();
    await first.getByText(/Nothing you wrote is lost/).waitFor();
    await shown(second, 'Connecting…').waitFor();
  });
  await shown(ben, 'Written offline').waitFor();
  await open(second, 'Ben');
  await expect.poll(() => field(second).inputValue()).toBe('Half a sentence');

  await button(first, 'Use it here').click();
  await shown(second, 'Rozerivu is open in another window').waitFor();
  await open(first, 'Ben');
  await expect.poll(() => field(first).inputValue()).toBe('Half a sentence');
  await say(first, 'Sent once');
  await shown(ben, 'Sent once').waitFor();
  expect(await ben.getByText('Written offline', { exact: true }).count()).toBe(1);

  // When the first window closes, the other one opens the app again by itself.
  await first.close();
  await say(ben, 'Still there?');
  await button(second, /^Ben\b.*Still there\?/).waitFor();
});

test('a person who reads older messages as the connection returns stays there, and the new ones stay unread', async ({
  flow,
}) => {
  const [ada, ben] = [accountOf(flow, 'Ada').id, accountOf(flow, 'Ben').id];
  const thread = threadOf(flow.server.world, dmKey(ada, ben));
  const write = (word: string) => {
    for (let i = 1; i <= 60; i++) {
      const message = { id: `${word}${i}`, fromUserId: ben, toUserId: ada, body: `${word} ${i}` };
      append(thread, message, flow.server.world.now());
    }
  };
  write('Before');
  const page = await flow.signedIn('ada', outage);
  await open(page, 'Ben');
  await shown(page, 'Before 60').waitFor();
  const seen = () => thread.messages.findLast(({ ts }) => ts <= (thread.reads.get(ada)?.upTo ?? 0))?.body;
  await expect.poll(seen).toBe('Before 60');
  await shown(page, 'Before 60').hover();
  await page.mouse.wheel(0, -1200);
  await shown(page, 'Before 30').waitFor();

  write('Meanwhile');
  flow.server.dropSockets();
  await shown(page, 'Viewing older messages').waitFor();
  expect(seen()).toBe('Before 60');
  await button(page, 'Jump to the newest messages').click();
  await shown(page, 'Meanwhile 60').waitFor();
  await expect.poll(seen).toBe('Meanwhile 60');
});

test('drafts wait in their conversations, and unread messages are counted right after a reload', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada');
  const ben = await flow.signedIn('ben');
  await open(ada, 'Ben');
  await field(ada).fill('Half a sentence');
  await back(ada);
  await open(ada, 'Weekend hike');
  expect(await field(ada).inputValue()).toBe('');
  await back(ada);
  await open(ada, 'Ben');
  expect(await field(ada).inputValue()).toBe('Half a sentence');
  await back(ada);

  await open(ben, 'Ada');
  await say(ben, 'One');
  await say(ben, 'Two');
  await button(ada, /^Ben.*2 unread/).waitFor();
  await ada.reload();
  await button(ada, /^Ben.*2 unread/).waitFor();
  await tab(ada, 'Messages, 2 unread').waitFor();
});
