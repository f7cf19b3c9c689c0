import { aiOf, draftList, newRequest, setPermission, tell } from '../practice-server/ai/aiRecords';
import { groupsIn } from '../practice-server/chats/chatRecords';
import { tellFriendLists } from '../practice-server/people/friends';
import { DRAFT_SENT_BEFORE } from '../src/gateway/ai/lateAnswers';
import { expect, keptOffline, shown, stored, test } from './harness';
import { accountOf, answer, back, button, open, tab } from './steps';

const outage = { expected: [/WebSocket connection to .* failed/, /ERR_CONNECTION_REFUSED/] };

test('the app installs, and opens without a connection', async ({ flow }) => {
  const ada = await flow.signedIn('ada', { expected: [/ERR_INTERNET_DISCONNECTED/] });
  const browser = await ada.context().newCDPSession(ada);
  expect((await browser.send('Page.getAppManifest')).errors).toEqual([]);
  const { installabilityErrors } = await browser.send('Page.getInstallabilityErrors');
  // Only this one: the tests' browser is a private one, which never installs apps.
  expect(installabilityErrors.map(({ errorId }) => errorId)).toEqual(['in-incognito']);
  await keptOffline(ada);
  await stored(ada, 'rozerivu.onboardingDone.v1');
  await ada.context().setOffline(true);
  await ada.reload();
  await ada.getByRole('tablist').waitFor();
});

test('after a first visit, screens open although the server no longer has their files', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  await keptOffline(ada);
  // Files that the service worker has cached don't pass this route.
  await ada.route('**/assets/**', (route) => route.fulfill({ status: 404 }));
  await tab(ada, 'You').click();
  await button(ada, 'Sign out').waitFor();
});

test('no other page can have the app in a frame, with the server or without', async ({ flow }) => {
  const { headers } = await fetch(flow.address);
  expect(headers.get('Content-Security-Policy')).toBe("frame-ancestors 'none'");
  const ada = await flow.signedIn('ada', { expected: [/frame-ancestors/, /ERR_BLOCKED_BY_RESPONSE/] });
  await keptOffline(ada);
  const around = await ada.context().newPage();
  await around.goto(`${flow.address}/practice`);
  const frame = async () => {
    await around.evaluate(async (address) => {
      const frame = document.createElement('iframe');
      frame.src = address;
      document.body.append(frame);
      await new Promise((loaded) => {
        frame.onload = loaded;
      });
    }, flow.address);
    return around.frames().at(-1)!.url();
  };
  expect(await frame()).toMatch(/^chrome-error:/);
  await ada.context().setOffline(true);
  expect(await frame()).toMatch(/^chrome-error:/);
});

test('a page that opened the app can’t lead it elsewhere, with the server or without', async ({ flow }) => {
  const ada = await flow.signedIn('ada');
  await keptOffline(ada);
  const other = await ada.context().newPage();
  await other.goto(`${flow.address.replace('127.0.0.1', 'localhost')}/practice`);
  const open = async () => {
    const [app] = await Promise.all([
      ada.context().waitForEvent('page'),
      other.evaluate((address) => void Object.assign(window, { app: window.open(address) }), flow.address),
    ]);
    await tab(app, 'You').waitFor();
    // What the browser has taken from the other page looks closed to it.
    const isReached = await other.evaluate(() => !(window as unknown as { app: Window }).app.closed);
    await app.close();
    return isReached;
  };
  expect(await open()).toBe(false);
  await ada.context().setOffline(true);
  expect(await open()).toBe(false);
});

test("of two answers given as the connection breaks the last one counts, or the person reads why it can't", async ({
  flow,
}) => {
  const page = await flow.signedIn('ada', outage);
  const { hub, world, mischief } = flow.server;
  const [ada, ben, emil] = ['Ada', 'Ben', 'Emil'].map((name) => accountOf(flow, name)) as [
    ReturnType<typeof accountOf>,
    ReturnType<typeof accountOf>,
    ReturnType<typeof accountOf>,
  ];
  emil.asked.add(ada.id);
  tellFriendLists([ada.id], hub);
  setPermission(ada, newRequest(ben.id, world.now()), hub);
  setPermission(ben, { ...newRequest(ada.id, 1), state: 'allowed' }, hub);
  const target = { kind: 'dm', userId: ben.id } as const;
  aiOf(ada).drafts.push({ id: 'lunch', target, tokenName: 'Helper', body: 'Lunch?' });
  tell(ada, draftList, hub);

  // From now on answers reach the server, but its responses get lost.
  const answers = ['friend-list', 'ai-permissions', 'ai-drafts', 'ai-draft-result', 'dm', 'pong'];
  for (const type of answers) mischief.swallow(type, Number.POSITIVE_INFINITY);
  const respond = async (how: string) => {
    await tab(page, 'Friends').click();
    await tab(page, 'Pending').click();
    await button(page, `${how} friend request from Emil`).click();
  };
  await respond('Accept');
  await tab(page, 'Messages').click();
  await open(page, 'Ben');
  await button(page, 'Allow AI messages from Ben').click();
  await button(page, 'Send the draft from Helper').click();
  const state = () => [
    ada.friends.has(emil.id),
    aiOf(ada).permissions.get(ben.id)?.state,
    aiOf(ada).drafts.length,
  ];
  await expect.poll(state).toEqual([true, 'allowed', 0]);

  mischief.silent = true;
  await button(page, 'Discard the draft from Helper').click();
  await button(page, 'Don’t allow AI messages from Ben').click();
  await answer(page, 'Don’t allow').click();
  await back(page);
  await respond('Decline');
  for (const type of answers) mischief.swallow(type, 0);
  mischief.silent = false;
  flow.server.dropSockets();
  await expect.poll(state).toEqual([false, 'off', 0]);
  await shown(page, DRAFT_SENT_BEFORE).waitFor();
});

test('members’ AIs that are turned off for a group offline are off once the connection is back', async ({
  flow,
}) => {
  const page = await flow.signedIn('ada', outage);
  const { world } = flow.server;
  const posts = () => [...groupsIn(world).values()].find(({ name }) => name === 'Weekend hike')?.aiPosts;
  await open(page, 'Weekend hike');
  const choose = async (now: string, next: string) => {
    await button(page, 'More for Weekend hike').click();
    await button(page, `Allow members’ AIs: ${now}`).click();
    await answer(page, next).click();
  };
  await choose('off', 'Allow');
  await expect.poll(posts).toBe(true);
  await flow.outage(async () => {
    await choose('on', 'Turn off');
    await shown(
      page,
      'Waiting for the connection — this will happen once Rozerivu is back online.',
    ).waitFor();
  });
  await expect.poll(posts).toBe(false);
});
