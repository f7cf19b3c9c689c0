import { expect, keptOffline, shown, test } from './harness';
import { back, button, field, open, say, tab } from './steps';

const outage = { expected: [/WebSocket connection to .* failed/, /ERR_CONNECTION_REFUSED/] };

test('what is written without a connection arrives once it is back, and the app may start anew meanwhile', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada', outage);
  const ben = await flow.signedIn('ben', outage);
  await open(ada, 'Ben');
  await open(ben, 'Ada');
  await say(ada, 'Before');
  await shown(ben, 'Before').waitFor();
  await keptOffline(ada);
  await flow.outage(async () => {
    await say(ada, 'During, one');
    await say(ada, 'During, two');
    await shown(ada, 'Waiting for connection…').waitFor();
    await say(ben, 'From the other side');
    await ada.reload();
    await shown(ada, 'Connecting…').waitFor();
  });
  await open(ada, 'Ben');
  for (const text of ['During, one', 'During, two']) await shown(ben, text).waitFor();
  await shown(ada, 'From the other side').waitFor();
  expect(await ben.getByText('During, one', { exact: true }).count()).toBe(1);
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
