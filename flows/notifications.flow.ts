import type { Page } from 'playwright-core';
import { dmKey, threadOf } from '../practice-server/chats/chatRecords';
import { append } from '../practice-server/chats/threads';
import { communitiesIn } from '../practice-server/communities/communityRecords';
import { addEvent } from '../practice-server/communities/events';
import { MINUTE_MS } from '../src/vocabulary/dates/calendar';
import { caller, hears, test as timed } from './callers';
import { expect, shown, test } from './harness';
import {
  accountOf,
  act,
  back,
  button,
  field,
  open,
  openCompany,
  say,
  setHidden,
  tab,
  workday,
} from './steps';

/**
 * Lists all notifications shown from now on, as "TITLE: BODY". The browser's own list is no help: read while a
 * notification is being shown, it loses that one.
 */
async function noteNotifications(page: Page): Promise<readonly string[]> {
  const told: string[] = [];
  await page.exposeFunction('noteNotification', (text: string) => told.push(text));
  await page.evaluate(() => {
    const { prototype } = ServiceWorkerRegistration;
    const show = prototype.showNotification;
    prototype.showNotification = async function (title, options) {
      await show.call(this, title, options);
      await (globalThis as unknown as { noteNotification(text: string): Promise<void> }).noteNotification(
        `${title}: ${options?.body}`,
      );
    };
  });
  return told;
}

/**
 * Sends the service worker a tap on the notification or on one of its buttons. The app stays hidden until `setHidden`,
 * since the browser lets only a real tap bring a page to the front.
 */
const tap = async (page: Page, action = '') => {
  const context = page.context();
  const worker = context.serviceWorkers()[0] ?? (await context.waitForEvent('serviceworker'));
  await worker.evaluate(async (action) => {
    const scope = globalThis as unknown as {
      registration: ServiceWorkerRegistration;
      NotificationEvent: new (
        type: string,
        options: { notification?: Notification; action: string },
      ) => Event;
    };
    const [notification] = await scope.registration.getNotifications();
    dispatchEvent(new scope.NotificationEvent('notificationclick', { notification, action }));
  }, action);
};

test('a message notifies a person whose app is hidden, a tap opens it, and a muted friend causes no notification', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada', { permissions: ['notifications'] });
  const told = await noteNotifications(ada);
  const ben = await flow.signedIn('ben');
  await ben.getByRole('tab', { name: 'Messages' }).click();
  const write = async (conversation: RegExp, text: string) => {
    await button(ben, conversation).click();
    await say(ben, text);
    await back(ben);
  };

  await button(ada, 'New message').click();
  await ada.getByRole('dialog').waitFor();
  await setHidden(ada, true);
  await write(/^Ada /, 'Lunch at 1 & cake?');
  await expect.poll(() => told).toEqual(['Ben: Lunch at 1 & cake?']);
  await tap(ada);
  await setHidden(ada, false);
  await shown(ada, 'Lunch at 1 & cake?').waitFor();
  expect(await ada.getByRole('dialog').count()).toBe(0);

  await ada.getByRole('button', { name: 'More for Ben' }).click();
  await ada.getByTestId('thread-mute').filter({ visible: true }).click();
  await ada.getByRole('button', { name: 'For 1 hour' }).click();
  await setHidden(ada, true);
  await write(/^Ada /, 'Never heard');
  await write(/^Weekend hike /, 'I bring it');
  await ben.getByRole('tab', { name: 'Home' }).click();
  await write(/^general/, 'Just talking');
  await button(ben, /^general/).click();
  await ben.getByTestId('composer-input').pressSequentially('@Ad');
  await button(ben, 'Mention Ada').click();
  await button(ben, 'Send').click();
  await expect
    .poll(() => told)
    .toEqual([
      'Ben: Lunch at 1 & cake?',
      'Weekend hike: Ben: I bring it',
      expect.stringMatching(/^#general · Lakeside Club: Ben: @Ada$/),
    ]);
});

test('a tap on a notification shows the new message, even after the person has scrolled up or read older ones', async ({
  flow,
}) => {
  const [adaId, benId] = [accountOf(flow, 'Ada').id, accountOf(flow, 'Ben').id];
  const write = (word: string) => {
    for (let i = 1; i <= 60; i++) {
      const message = { id: `${word}${i}`, fromUserId: benId, toUserId: adaId, body: `${word} ${i}` };
      append(threadOf(flow.server.world, dmKey(adaId, benId)), message, flow.server.world.now());
    }
  };
  write('Before');
  const expected = [/WebSocket connection to .* failed/];
  const ada = await flow.signedIn('ada', { permissions: ['notifications'], expected });
  const told = await noteNotifications(ada);
  const ben = await flow.signedIn('ben', { expected });
  await open(ben, 'Ada');
  await open(ada, 'Ben');
  const isInView = (text: string) =>
    ada.getByText(text, { exact: true }).evaluateAll((found) =>
      found.some((element) => {
        const { top, height } = element.getBoundingClientRect();
        return height > 0 && top > 0 && top < innerHeight;
      }),
    );
  const readUpFrom = async (text: string) => {
    // The list of conversations behind the thread holds the text, too.
    await field(ada).waitFor();
    await ada.getByText(text, { exact: true }).filter({ visible: true }).first().hover();
    await ada.mouse.wheel(0, -1200);
    await expect.poll(() => isInView(text)).toBe(false);
  };
  const hear = async (text: string) => {
    await setHidden(ada, true);
    await say(ben, text);
    await expect.poll(() => told.at(-1)).toBe(`Ben: ${text}`);
  };

  await readUpFrom('Before 60');
  await hear('Lunch?');
  await tap(ada);
  await setHidden(ada, false);
  await expect.poll(() => isInView('Lunch?')).toBe(true);

  await readUpFrom('Lunch?');
  write('Meanwhile');
  flow.server.dropSockets();
  await shown(ada, 'Viewing older messages').waitFor();
  await hear('At one, then');
  await tap(ada);
  await setHidden(ada, false);
  await expect.poll(() => isInView('At one, then')).toBe(true);
});

test('a photo that nobody has sent yet waits in the draft when a notification leads away from the camera', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada', { permissions: ['notifications', 'camera'] });
  const told = await noteNotifications(ada);
  const ben = await flow.signedIn('ben');
  await open(ada, 'Weekend hike');
  await field(ada).fill('Look');
  await button(ada, 'Attach a photo or video or a file').click();
  await ada.getByRole('menuitem', { name: 'Camera' }).click();
  await button(ada, 'Take photo').tap();
  await ada.getByLabel('Caption').fill('Look at this');
  await setHidden(ada, true);
  await open(ben, 'Ada');
  await say(ben, 'Lunch?');
  await expect.poll(() => told).toEqual(['Ben: Lunch?']);
  await tap(ada);
  await setHidden(ada, false);
  await shown(ada, 'Lunch?').waitFor();
  await back(ada);
  await open(ada, 'Weekend hike');
  await button(ada, /^Remove photo-/).waitFor();
  expect(await field(ada).inputValue()).toBe('Look at this');
});

test('messages missed while offline notify once the connection is back, and deleted ones leave their notification', async ({
  flow,
}) => {
  const expected = [/WebSocket connection to .* failed/, /ERR_INTERNET_DISCONNECTED/];
  const ada = await flow.signedIn('ada', { permissions: ['notifications'], expected });
  const told = await noteNotifications(ada);
  const ben = await flow.signedIn('ben');
  await open(ben, 'Ada');
  await say(ben, 'Before');
  await shown(ada, 'Before').waitFor();
  await setHidden(ada, true);
  await ada.context().setOffline(true);
  for (const client of flow.server.hub.clients) {
    if (client.account.displayName === 'Ada') client.close();
  }
  await say(ben, 'From the tunnel');
  await say(ben, 'Never mind');
  await act(ben, 'Never mind', 'Delete');
  await button(ben, 'Delete').last().click();
  await back(ben);
  await open(ben, 'Weekend hike');
  await say(ben, 'Who drives?');
  await shown(ben, 'Who drives?').waitFor();
  await back(ben);
  await tab(ben, 'Home').click();
  await open(ben, 'general');
  await field(ben).pressSequentially('@Ad');
  await button(ben, 'Mention Ada').click();
  await button(ben, 'Send').click();
  await say(ben, 'Just talking');
  await shown(ben, 'Just talking').waitFor();
  await ada.context().setOffline(false);
  await expect
    .poll(() => [...told].sort())
    .toEqual([
      expect.stringMatching(/^#general · Lakeside Club: Ben: @Ada\s*$/),
      'Ben: From the tunnel',
      'Weekend hike: Ben: Who drives?',
    ]);
  await back(ben);
  await tab(ben, 'Messages').click();
  await open(ben, 'Weekend hike');
  await say(ben, 'I do');
  await expect.poll(() => told.at(-1)).toBe('Weekend hike: Ben: I do');
  await act(ben, 'I do', 'Delete');
  await button(ben, 'Delete').last().click();
  await expect.poll(() => told.slice(4)).toEqual(['Weekend hike: Ben: Who drives?']);
});

test('a decision pressed in a notification waits on the request until the approver confirms it, and is no news then', async ({
  flow,
}) => {
  const ada = await flow.signedIn('ada', { permissions: ['notifications'] });
  const told = await noteNotifications(ada);
  const ben = await flow.signedIn('ben');
  await openCompany(ben, 'My time');
  // The phone knows the names of a company's people only after its home was open.
  await openCompany(ada, 'My time');
  await setHidden(ada, true);
  const askFor = async (weekday: string) => {
    await button(ben, 'Ask for time off').click();
    await ben.getByRole('radio', { name: 'Holiday', exact: true }).click();
    const day = await workday(ben, weekday);
    await button(ben, 'Send request').click();
    return day;
  };
  const day = await askFor('Wed');
  await expect.poll(() => told).toEqual([`Time off request: Ben · ${day}`]);

  await tap(ada, 'approve');
  await setHidden(ada, false);
  await shown(ada, 'Approve Ben’s request?').waitFor();
  await button(ada, 'Not now').click();
  await button(ada, 'Decline').waitFor();
  await shown(ben, 'Pending').waitFor();
  await button(ada, 'Approve').click();
  await shown(ben, 'Approved').waitFor();
  await shown(ada, 'Nothing is waiting for you.').waitFor();

  await setHidden(ada, true);
  await button(ben, 'Close My time').click();
  await tab(ben, 'Messages').click();
  await open(ben, 'Ada');
  await say(ben, 'Thanks!');
  await expect.poll(() => told.at(-1)).toBe('Ben: Thanks!');
  await tap(ada);
  await setHidden(ada, false);
  await shown(ada, 'Thanks!').waitFor();
  await back(ada);
  await shown(ada, 'Nothing is waiting for you.').waitFor();
  await button(ben, 'Back').click();
  await openCompany(ben, 'My time');
  await askFor('Thu');
  await button(ada, 'Approve').waitFor();
  expect(await ada.getByText('it was decided or withdrawn').count()).toBe(0);
});

timed(
  'a meeting tells a person whose app is hidden, and its call waits until the person is back',
  async ({ flow }) => {
    const { world, mischief, hub } = flow.server;
    const club = [...communitiesIn(world).values()].find(({ name }) => name === 'Lakeside Club')!;
    club.events.clear();
    const startsAt = world.now() + MINUTE_MS;
    const [first] = addEvent(club, accountOf(flow, 'Ben').id, {
      title: 'Standup',
      description: '',
      ringing: true,
      startsAt,
      endsAt: startsAt + 30 * MINUTE_MS,
    });
    const ada = await caller(flow, 'ada');
    await ada.context().grantPermissions(['notifications']);
    const told = await noteNotifications(ada);
    await setHidden(ada, true);
    await flow.passTime(MINUTE_MS);
    await expect.poll(() => told).toEqual(['Standup: Starting now']);
    await tap(ada);
    await setHidden(ada, false);
    // The person presses Join and leaves the app before the answer comes.
    mischief.ignore('community-event-join');
    await button(ada, 'Join').click();
    await button(ada, 'Joining…').waitFor();
    await setHidden(ada, true);
    const { communityId, id: eventId } = first!.event;
    const answer = { type: 'community-event-room', communityId, eventId, roomId: 'room' };
    hub.push([accountOf(flow, 'Ada').id], answer);
    await button(ada, 'Join').waitFor();
    await setHidden(ada, false);
    await shown(
      ada,
      'The meeting’s call opened while Rozerivu was in the background — press Join to go in.',
    ).waitFor();

    const ben = await caller(flow, 'ben');
    await tab(ben, 'Home').click();
    await button(ben, /^Events/).click();
    for (const page of [ada, ben]) await button(page, /^Join/).click();
    await Promise.all([hears(ada), hears(ben)]);
  },
);
