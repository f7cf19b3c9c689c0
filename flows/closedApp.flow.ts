import type { Page, Route } from 'playwright-core';
import { afterAll, inject, vi } from 'vitest';
import { callsIn } from '../practice-server/chats/callRecords';
import { groupsIn } from '../practice-server/chats/chatRecords';
import { communitiesIn } from '../practice-server/communities/communityRecords';
import { addEvent } from '../practice-server/communities/events';
import type { Client } from '../practice-server/hub';
import { befriend } from '../practice-server/people/friends';
import { pushMessagesIn } from '../practice-server/people/pushMessages';
import { openSession, sessionsOf } from '../practice-server/people/sessions';
import { MINUTE_MS } from '../src/vocabulary/dates/calendar';
import { buildWithPush } from './builtApp';
import { test as anyBuild, expect, type Flow, shown, signIn, stored } from './harness';
import { reachablePhone, watchWorker } from './reachablePhone';
import { accountOf, answer, button, open, openCompany, tab, workday } from './steps';

const built = await buildWithPush(inject('pagesDir'));
watchWorker(built.dir);
afterAll(built.remove);
const test = anyBuild.override('pagesDir', built.dir);

/** The push tokens by which the server reaches this person. */
const tokensOf = (flow: Flow, name: string): string[] =>
  sessionsOf(accountOf(flow, name).id, flow.server.hub).flatMap(({ push }) => push?.token ?? []);

async function enter(page: Page, name: string): Promise<void> {
  await signIn(page, `${name}@example.org`);
  const next = button(page, 'Continue');
  await next.or(page.getByRole('tablist')).first().waitFor();
  if (await next.isVisible()) await next.click();
  await page.getByRole('tablist').waitFor();
  await stored(page, 'rozerivu.onboardingDone.v1');
}

/** Ada's phone, which the server can reach. */
async function adasPhone(flow: Flow, permissions: readonly 'microphone'[] = []) {
  const phone = await reachablePhone(flow, { permissions: ['notifications', ...permissions] });
  await enter(phone.first, 'ada');
  await expect.poll(() => tokensOf(flow, 'Ada')).toHaveLength(1);
  return phone;
}

/** A device without a screen, for what others do meanwhile. Returns what sends a frame from there. */
function deviceOf(flow: Flow, name: string) {
  const account = accountOf(flow, name);
  const session = openSession(flow.server.world, account.id);
  const device: Client = { account, session, presence: 'online', mobile: false, send() {}, close() {} };
  return (type: string, fields: object) => {
    const { hub } = flow.server;
    for (const { frames } of hub.concerns) frames?.[type]?.(device, { type, ...fields }, hub);
  };
}

/** The conversations that Ada and Ben share. */
function places({ server: { world } }: Flow) {
  const club = [...communitiesIn(world).values()].find(({ name }) => name === 'Lakeside Club')!;
  const general = { communityId: club.id, channelId: club.channels[0]!.id };
  const hike = { groupId: [...groupsIn(world).keys()][0] };
  return { club, general, hike };
}

test('the closed app tells of messages, mentions and events, but not of muted conversations; a tap opens the place', async ({
  flow,
}) => {
  const { world } = flow.server;
  const phone = await adasPhone(flow);
  await open(phone.first, 'Weekend hike');
  await button(phone.first, 'More for Weekend hike').click();
  await phone.first.getByTestId('thread-mute').filter({ visible: true }).click();
  await button(phone.first, 'For 1 hour').click();
  await stored(phone.first, 'rozerivu.convMutes.v1');
  await phone.close();

  const ben = deviceOf(flow, 'Ben');
  const { id: toUserId } = accountOf(flow, 'Ada');
  const { club, general, hike } = places(flow);
  ben('group-send', { ...hike, body: 'Never heard' });
  ben('channel-send', { ...general, body: 'Just talking' });
  // The phone can't load anything while the app's host is down.
  await flow.outage(async () => {
    ben('dm-send', { toUserId, body: 'Lunch at 1 & cake?' });
    await expect.poll(() => phone.told).toEqual(['Ben: Lunch at 1 & cake?']);
  });
  ben('channel-send', { ...general, body: '@Ada?', mentions: [{ userId: toUserId, name: 'Ada' }] });
  const mention = '#general · Lakeside Club: Ben: @Ada?';
  await expect.poll(() => phone.told.slice(1)).toEqual([mention]);
  const [startsAt, endsAt] = [world.now() + 1000, world.now() + MINUTE_MS];
  addEvent(club, toUserId, { title: 'Standup', description: '', ringing: true, startsAt, endsAt });
  await expect.poll(() => phone.told.slice(2)).toEqual(['Standup: Starting now']);

  // What was read on another device needs no notification any more.
  const withUserId = accountOf(flow, 'Ben').id;
  deviceOf(flow, 'Ada')('dm-read', { withUserId, upToTs: world.now() });
  await expect.poll(phone.seen).toEqual([mention, 'Standup: Starting now']);

  const reached = sessionsOf(toUserId, flow.server.hub).find((session) => session.push)!;
  reached.push = { ...reached.push!, notifKey: Buffer.alloc(32).toString('base64') };
  ben('dm-send', { toUserId, body: 'Under another key' });
  await expect.poll(() => phone.told.slice(3)).toEqual(['Rozerivu: New message']);
  await phone.tap(mention);
  await shown(await phone.page(), 'Just talking').waitFor();
});

test('a person who wants no message notifications is still asked for decisions; the app opens on the request', async ({
  flow,
}) => {
  const phone = await adasPhone(flow);
  await tab(phone.first, 'You').click();
  await button(phone.first, /^Notifications/).click();
  await phone.first.getByRole('switch', { name: 'Message notifications' }).click();
  await stored(phone.first, 'rozerivu.prefs.v1');
  await phone.close();
  deviceOf(flow, 'Ben')('dm-send', { toUserId: accountOf(flow, 'Ada').id, body: 'Never heard' });
  // After several messages that showed nothing, Chrome shows a notice of its own.
  await phone.noticeOfBrowser('Updated in the background');
  await phone.tap('127.0.0.1: Updated in the background');
  await (await phone.page()).getByRole('tablist').waitFor();
  await phone.close();
  const ben = await flow.signedIn('ben');
  await openCompany(ben, 'My time');
  await button(ben, 'Ask for time off').click();
  await ben.getByRole('radio', { name: 'Holiday', exact: true }).click();
  await workday(ben, 'Wed');
  await button(ben, 'Send request').click();
  const text = expect.stringMatching(/^Time off request: Ben · Wed, /);
  await expect
    .poll(() => [...phone.shade.values()])
    .toMatchObject([{ text, buttons: ['Decline', 'Approve'] }]);
  await phone.tap(phone.told[0]!, 'Approve');
  await shown(await phone.page(), 'Approve Ben’s request?').waitFor();
});

test('a closed phone rings until the call is declined, given up or answered, and a tap opens the ringing call', async ({
  flow,
}) => {
  const phone = await adasPhone(flow, ['microphone']);
  await phone.close();
  const ben = await flow.signedIn('ben', { permissions: ['microphone'] });
  await open(ben, 'Ada');
  const ringing = 'Incoming call: Tap to see who is calling';
  const call = async () => {
    const before = phone.told.length;
    await button(ben, 'Call Ada').click();
    await expect.poll(() => phone.told.slice(before)).toContain(ringing);
  };
  const isQuiet = () => expect.poll(() => phone.shade.has('ringing')).toBe(false);
  await call();
  await shown(ben, "Ringing Ada's phone…").waitFor();
  await expect.poll(() => phone.told, { timeout: 15_000 }).toEqual([ringing, ringing]);
  // The phone has no connection at the first moment.
  const lost = vi.fn((route: Route) => route.abort('internetdisconnected'));
  await phone.context.route('**/call/decline', lost, { times: 1 });
  await phone.tap(ringing, 'Decline');
  await shown(ben, 'Your call was declined.').waitFor();
  expect(lost).toHaveBeenCalled();
  await isQuiet();

  await call();
  await button(ben, 'Hang up').click();
  await isQuiet();

  await call();
  const roomId = [...callsIn(flow.server.world).keys()].at(-1);
  deviceOf(flow, 'Ada')('dm-call-join', { withUserId: accountOf(flow, 'Ben').id, roomId });
  await isQuiet();
  await button(ben, 'Hang up').click();

  // The system ends the browser while it rings. The next push message of the call rings on.
  await call();
  await phone.close();
  const rings = phone.told.length;
  await expect.poll(() => phone.told.length, { timeout: 15_000 }).toBeGreaterThan(rings + 1);
  // It ends it again, and the phone never hears of the call's end.
  phone.service.isOnline = false;
  await phone.close();
  await button(ben, 'Hang up').click();
  const kept = () => pushMessagesIn(flow.server.world).flatMap(({ data: { t } }) => (t === 'call' ? [] : t));
  await expect.poll(kept).toEqual(['dismiss']);
  pushMessagesIn(flow.server.world).length = 0;
  phone.service.isOnline = true;
  await call();
  await phone.tap(ringing);
  const ada = await phone.page();
  await button(ada, 'Accept').click();
  await isQuiet();
  await button(ada, 'Hang up').waitFor();

  // During a call, no other one rings behind the app.
  await phone.hide(ada);
  const before = phone.told.length;
  const { id: toUserId } = accountOf(flow, 'Ada');
  deviceOf(flow, 'Cleo')('call-invite', { toUserId, roomId: 'second', kind: 'voice' });
  // A ring would come before the second message.
  for (const name of ['Cleo', 'Ben']) {
    deviceOf(flow, name)('dm-send', { toUserId, body: 'Call me' });
    await expect.poll(() => phone.told.slice(before)).toContain(`${name}: Call me`);
  }
  expect(phone.told.slice(before)).not.toContain(ringing);
});

test('a hidden or frozen app and its push messages tell of everything once', async ({ flow }) => {
  befriend(accountOf(flow, 'Ada'), accountOf(flow, 'Noor'));
  const phone = await adasPhone(flow);
  const page = phone.first;
  await phone.hide(page);
  const [ben, cleo, noor] = [deviceOf(flow, 'Ben'), deviceOf(flow, 'Cleo'), deviceOf(flow, 'Noor')];
  const { id: toUserId } = accountOf(flow, 'Ada');
  const { hike } = places(flow);
  ben('dm-send', { toUserId, body: 'Both hear this' });
  await expect.poll(() => phone.told).toEqual(['Ben: Both hear this']);

  const thaw = await phone.freeze(page);
  cleo('dm-send', { toUserId, body: 'The page hears this later' });
  await expect.poll(() => phone.told.slice(1)).toEqual(['Cleo: The page hears this later']);
  await phone.swipe('Cleo: The page hears this later');
  await thaw();

  phone.service.isOnline = false;
  ben('group-send', { ...hike, body: 'The page hears this first' });
  await expect.poll(() => phone.told.slice(2)).toEqual(['Weekend hike: Ben: The page hears this first']);
  phone.service.isOnline = true;

  // The page knows who is calling; the service worker may be faster, and rings on.
  ben('call-invite', { toUserId, roomId: 'room', kind: 'voice' });
  await expect.poll(() => phone.shade.get('ringing')?.text).toBe('Ben: is calling…');
  noor('dm-send', { toUserId, body: 'The last one' });
  const isRing = (text: string) => /^(Incoming call|Ben: is calling…)/.test(text);
  await expect.poll(() => phone.told.filter(isRing).length).toBeGreaterThan(1);
  // The phone rings every four seconds: by now, Ben's message is old enough for his missed call to make a sound, too.
  ben('call-cancel', { toUserId, roomId: 'room' });
  ben('call-log', { withUserId: toUserId, roomId: 'room', outcome: 'missed' });
  await expect.poll(() => callsIn(flow.server.world).get('room')?.event?.outcome).toBe('missed');
  cleo('dm-send', { toUserId, body: 'Good night' });
  for (const last of ['Cleo: Good night', 'Ben: Missed call']) await expect.poll(phone.seen).toContain(last);
  for (const once of ['Noor: The last one', 'Ben: Missed call']) {
    expect(phone.told.filter((text) => text === once)).toHaveLength(1);
  }
});

test('a message that a broken line has lost is told once there is a line again, also by a hidden app', async ({
  flow,
}) => {
  const phone = await adasPhone(flow);
  const { mischief } = flow.server;
  // The server doesn't hear that she leaves the app, and sends no push message.
  mischief.ignore('set-presence', Number.POSITIVE_INFINITY);
  mischief.swallow('dm');
  await phone.hide(phone.first);
  deviceOf(flow, 'Ben')('dm-send', { toUserId: accountOf(flow, 'Ada').id, body: 'Where are you?' });
  flow.server.dropSockets();
  await expect.poll(() => phone.told).toEqual(['Ben: Where are you?']);
});

test('the server reaches a phone once its person allows it, and no longer after a sign-out without a line', async ({
  flow,
}) => {
  const expected = [/WebSocket connection to .* failed/, /ERR_INTERNET_DISCONNECTED/];
  const phone = await reachablePhone(flow, { expected });
  const page = phone.first;
  await enter(page, 'ada');
  expect(tokensOf(flow, 'Ada')).toEqual([]);
  await phone.context.grantPermissions(['notifications']);
  await expect.poll(() => tokensOf(flow, 'Ada')).toHaveLength(1);
  for (const session of sessionsOf(accountOf(flow, 'Ada').id, flow.server.hub)) delete session.push;
  await page.reload();
  await expect.poll(() => tokensOf(flow, 'Ada')).toHaveLength(1);
  const isReached = () => tokensOf(flow, 'Ada').some((token) => phone.service.reaches(token));
  expect(isReached()).toBe(true);
  // The browser drops the subscription of a person who forbids notifications.
  await phone.context.clearPermissions();
  phone.service.subscription('end');
  await phone.context.grantPermissions(['notifications']);
  await expect.poll(isReached).toBe(true);
  const [token = ''] = tokensOf(flow, 'Ada');

  phone.service.isOnline = false;
  await phone.context.setOffline(true);
  await tab(page, 'You').click();
  await button(page, 'Sign out').click();
  await answer(page, 'Sign out').click();
  await button(page, 'Sign in').waitFor();
  await expect.poll(() => phone.service.reaches(token)).toBe(false);
  await phone.context.setOffline(false);
  phone.service.isOnline = true;
  await enter(page, 'ben');
  await expect.poll(() => tokensOf(flow, 'Ben')).toHaveLength(1);
  await phone.close();
  const { id: adaId } = accountOf(flow, 'Ada');
  const { id: benId } = accountOf(flow, 'Ben');
  deviceOf(flow, 'Ben')('dm-send', { toUserId: adaId, body: 'For Ada' });
  deviceOf(flow, 'Ada')('dm-send', { toUserId: benId, body: 'For Ben' });
  await expect.poll(() => phone.told).toEqual(['Ada: For Ben']);
});
