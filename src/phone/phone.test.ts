import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { rememberNotificationTap } from '../account/notifications/tapStore';
import { createCallDevices } from '../calls/doubles/callDevice';
import { b64u } from '../e2e/bytes';
import { createListeners } from '../platform/listeners';
import { log } from '../platform/log';
import { notifications } from '../platform/notifications/notifications';
import { push } from '../platform/notifications/pushSubscription';
import { notePending, pendingDone } from '../platform/storage/pendingWork';
import { vaultOn } from '../secretchat/vault/deviceVault';
import { textDraft } from '../state/stores/drafts';
import { HAPPENS_ONCE_ONLINE, UNSENT_GONE } from '../vocabulary/chat/pendingRows';
import { outboxDropNotice } from '../vocabulary/chat/sendFailures';
import { PERM } from '../vocabulary/community/permissions';
import { setPageAddress, version } from '../vocabulary/config';
import type { SelfUser } from '../vocabulary/people/people';
import { createDisk, HOME, startTestPhone, type TestPhone, type TestPhoneOptions } from './doubles/phone';
import { thisDevice } from './hosts';
import { openThread, setSearch } from './navigation/navigationState';

let running: TestPhone[] = [];
beforeEach(() => void vi.spyOn(log, 'info').mockImplementation(() => {}));
afterEach(() => {
  for (const { stop } of running) stop();
  running = [];
  vi.restoreAllMocks();
});

async function start(options?: TestPhoneOptions) {
  const phone = await startTestPhone(options);
  running.push(phone);
  return phone;
}

const friends = (...ids: readonly string[]) => ({
  type: 'friend-list',
  friends: ids.map((userId) => ({ userId, displayName: userId.toUpperCase(), status: 'online' })),
  incoming: [],
  outgoing: [],
});

const ANN = { kind: 'dm', id: 'ann' } as const;

test('the person comes back to their server and their account', async () => {
  const { phone, sockets, signIn, deliver, take, clock } = await start();
  await signIn({ search: true });
  expect(sockets.last().url).toBe(HOME);
  expect(take('hello')).toMatchObject([
    {
      sessionToken: 'secret',
      platform: 'android',
      presence: 'online',
      appVersion: `${version}-android`,
      mediaKinds: ['image', 'file', 'video', 'direct'],
      rotateTokens: true,
      longText: true,
    },
  ]);
  deliver(friends('ann'));
  const { gateway } = phone;
  expect(gateway).toMatchObject({ authed: true, features: { search: true } });
  expect(gateway.people.friends).toMatchObject([{ userId: 'ann' }]);
  expect(gateway.events.communityEvents.size).toBe(0);
  gateway.chat(ANN).send('Hi');
  // Messages are sent once it is known that no older ones wait.
  await clock.advance(0);
  expect(take('dm-send')).toMatchObject([{ toUserId: 'ann', body: 'Hi' }]);
});

test('a renewed token is confirmed only when it was kept', async () => {
  const disk = createDisk();
  const { signIn, deliver, take, clock } = await start({ disk });
  await signIn();
  disk.secureStore.broken = true;
  deliver({ type: 'session-token', token: 'lost' });
  await clock.advance(0);
  expect(take('session-token-ack')).toEqual([]);
  disk.secureStore.broken = false;
  deliver({ type: 'session-token', token: 'kept' });
  await clock.advance(0);
  expect(take('session-token-ack')).toHaveLength(1);
  expect(await disk.secureStore.get('rozerivu.sessionToken')).toBe('kept');
});

test('the server knows whether the app is in sight', async () => {
  const { appState, signIn, take } = await start();
  await signIn();
  appState.become('background');
  appState.become('active');
  expect(take('set-presence')).toEqual([{ status: 'background' }, { status: 'online' }]);
});

test('connections are counted, so that failed requests can be repeated', async () => {
  const { phone, signIn, sockets, clock } = await start();
  await signIn();
  expect(phone.connections.get()).toBe(1);
  sockets.last().drop();
  await clock.advance(1000);
  expect(phone.connections.get()).toBe(1);
  await signIn();
  expect(phone.connections.get()).toBe(2);
});

test('two phones side by side share nothing but the time', async () => {
  const [here, there] = [await start(), await start({ disk: createDisk('secret', 'wss://other.example') })];
  for (const { signIn, deliver } of [here, there]) {
    await signIn();
    deliver(friends('ann'));
  }
  const { phone, clock } = here;
  phone.gateway.conversations.mute('ann', clock.now() * 2);
  phone.prefs.set('speakerByDefault', true);
  phone.retentionChoices.choose('me', '1d');
  phone.drafts.handBack('me|dm:ann', textDraft({ text: 'Half', picked: [] }));
  const { vault } = vaultOn(here.disk.secureStore);
  const nonce = b64u(new Uint8Array(32));
  vault.noteSignUp('me');
  const device = { label: 'Phone', platform: 'android', silent: true } as const;
  expect(await vault.createIdentity('me', { sessionId: 's', nonce }, device)).not.toBeNull();
  await clock.advance(1000);

  const held = async ({ phone, disk }: TestPhone) => [
    phone.gateway.conversations.mutes.size,
    phone.prefs.get().speakerByDefault,
    phone.prefs.get().defaultRetention,
    phone.drafts.writtenDrafts().length,
    phone.links.openInvite('https://other.example/invite/ab12'),
    await vaultOn(disk.secureStore).accounts(),
  ];
  expect(await held(here)).toEqual([1, true, '1d', 1, false, ['me']]);
  expect(await held(there)).toEqual([0, false, '30d', 0, true, []]);
});

test('what is kept for a day stays so when it joins others for which Direct only is preferred, but not offered', async () => {
  const { phone, signIn } = await start();
  await signIn({ mediaAttachments: true, mediaTiers: true });
  phone.retentionChoices.choose('me', 'direct');
  const draft = textDraft({ text: '', picked: [] });
  phone.drafts.stashDraft('me|dm:ann', { ...draft, tray: ['a'] });
  phone.drafts.handBack('me|dm:ann', { ...draft, tray: ['b'], retention: '1d' });
  expect(phone.drafts.peekDraft('me|dm:ann')?.retention).toBe('1d');
});

test('messages written offline are sent after a restart of the app', async () => {
  const disk = createDisk();
  const first = await start({ disk });
  await first.signIn();
  first.sockets.last().drop();
  first.phone.gateway.chat(ANN).send('Offline');
  await first.clock.advance(0);
  first.stop();
  const next = await start({ disk });
  await next.signIn();
  await vi.waitFor(() => expect(next.take('dm-send')).toMatchObject([{ toUserId: 'ann', body: 'Offline' }]));
});

test('a server whose lists come without texts is asked for them once, and not after each list', async () => {
  const { phone, signIn, deliver, take } = await start();
  const summary = (id: string) => ({ id, kind: 'dm', unread: 0, mentionUnread: 0, lastActivityTs: 10 });
  const list = { type: 'conversation-list', conversations: ['ann', 'ben'].map(summary) };
  await signIn();
  deliver(friends('ann', 'ben'), list);
  const asked = take('dm-history-req');
  expect(asked).toHaveLength(2);
  for (const { withUserId } of asked) {
    const message = { id: `of ${withUserId}`, ts: 10, fromUserId: withUserId, toUserId: 'me', body: 'Hi' };
    deliver({ type: 'dm-history', withUserId, messages: [message] });
  }
  deliver(list);
  expect([take('dm-history-req'), phone.gateway.chat(ANN).newest]).toMatchObject([[], { body: 'Hi' }]);
  // The list may come before the message that it counts.
  const [ann, ben] = list.conversations;
  deliver({ ...list, conversations: [{ ...ann, lastActivityTs: 20, unread: 1 }, ben] });
  expect([take('dm-history-req'), phone.gateway.chat(ANN).newest]).toMatchObject([[], { body: 'Hi' }]);
  deliver({ type: 'dm', message: { id: 'new', ts: 20, fromUserId: 'ann', toUserId: 'me', body: 'Lunch?' } });
  expect(phone.gateway.chat(ANN)).toMatchObject({ unread: 1, newest: { body: 'Lunch?' } });
});

test('a group’s text that may have been deleted meanwhile isn’t shown if the server’s list has none', async () => {
  const { phone, signIn, deliver, sockets, clock } = await start();
  const group = { id: 'g', name: 'Hike', ownerId: 'me', members: [] };
  const summary = { id: 'g', kind: 'group', unread: 0, mentionUnread: 0, lastActivityTs: 10 };
  const list = { type: 'conversation-list', conversations: [summary] };
  const newest = () => phone.gateway.chat({ kind: 'group', id: 'g' }).newest;
  await signIn();
  const message = { id: 'm', ts: 10, fromUserId: 'ann', groupId: 'g', body: 'Oops' };
  deliver({ type: 'group-list', groups: [group] }, { type: 'group-message', message }, list);
  expect(newest()).toMatchObject({ body: 'Oops' });
  sockets.last().drop();
  await clock.advance(1000);
  await signIn();
  deliver(list);
  expect(newest()).toBeUndefined();
});

test('a person who was offline for too long is told that a message was not sent', async () => {
  vi.spyOn(log, 'warn').mockImplementation(() => {});
  vi.spyOn(Math, 'random').mockReturnValue(0);
  const { phone, sockets, clock, signIn, take } = await start();
  await signIn();
  sockets.last().drop();
  phone.gateway.chat(ANN).send('Fetch me on Sunday');
  await clock.advance(25 * 3_600_000);
  await signIn();
  await clock.advance(0);
  expect(take('dm-send')).toEqual([]);
  expect(phone.notices.get().notice).toBe(outboxDropNotice(1));
});

test('messages that waited while the team’s server moved are sent to its new address', async () => {
  onTestFinished(() => setPageAddress('http://localhost:8080'));
  setPageAddress('https://old.example');
  const disk = createDisk('secret', '');
  const { signIn, sockets, phone, clock, stop } = await start({ disk });
  await signIn();
  await clock.advance(0);
  sockets.last().drop();
  phone.gateway.chat(ANN).send('Written offline');
  await clock.advance(1000);
  stop();
  setPageAddress('https://new.example');
  const next = await start({ disk });
  await next.signIn();
  await vi.waitFor(() => expect(next.take('dm-send')).toMatchObject([{ body: 'Written offline' }]));
});

test('a mute that was chosen offline counts for messages written meanwhile, also after a restart', async () => {
  const disk = createDisk();
  const first = await start({ disk });
  await first.signIn();
  const { mute } = first.phone.gateway.conversations;
  const forever = first.clock.now() * 2;
  const list = {
    type: 'conversation-list',
    conversations: [],
    mutes: [{ convoId: 'ben', mutedUntil: forever }],
  };
  const muted = ({ phone }: TestPhone) => [...phone.gateway.conversations.mutes.keys()];
  first.deliver(list);
  first.sockets.last().drop();
  mute('ann', forever);
  mute('ben', 0);
  await first.clock.advance(1000);
  await first.signIn();
  first.deliver(list);
  expect(muted(first)).toEqual(['ann']);
  // Another device has changed the mute since.
  first.deliver({ type: 'pong' }, { type: 'conversation-muted', convoId: 'ann', mutedUntil: 0 });
  expect(muted(first)).toEqual([]);

  first.sockets.last().drop();
  mute('cleo', forever);
  await first.clock.advance(0);
  first.stop();
  const next = await start({ disk });
  await next.signIn();
  next.deliver(list);
  await vi.waitFor(() => expect(muted(next)).toContain('cleo'));
});

test('nothing of an account is left for the next one, and the server hears of the sign-out in time', async () => {
  vi.spyOn(push, 'getToken').mockResolvedValue('push-token');
  const disk = createDisk();
  const { phone, sockets, clock, signIn, deliver, take } = await start({ disk });
  await signIn();
  await clock.advance(0);
  expect(take('push-register')).toMatchObject([{ token: 'push-token', platform: 'android' }]);
  deliver(friends('ann'));
  phone.navigation.go(openThread({ kind: 'dm', userId: 'ann' }));
  phone.gateway.conversations.mute('ann', clock.now() * 2);
  const draft = {
    text: 'Half',
    picked: [],
    tray: [],
    retention: null,
    uploadError: null,
    uploadRefusal: null,
  };
  phone.drafts.stashDraft('me|dm:ann', draft);

  await disk.secureStore.set('rozerivu.drafts.v1', 'what another window left');
  await disk.secureStore.set('rozerivu.toldNews', 'what an earlier version left');

  const old = sockets.last();
  await phone.signOut();
  expect(old.frames.at(-1)).toEqual({ type: 'push-unregister', token: 'push-token' });
  expect(old.readyState).toBe('closing');
  expect([
    phone.gateway.people.friends,
    phone.navigation.get().thread,
    phone.gateway.conversations.mutes.size,
  ]).toEqual([[], null, 0]);
  expect(await disk.secureStore.get('rozerivu.drafts.v1')).toBeNull();
  expect(await disk.secureStore.get('rozerivu.toldNews')).toBeNull();
  // A composer whose screen closes only now still hands over its draft.
  phone.drafts.stashDraft('me|dm:ann', draft);
  expect(phone.drafts.peekDraft('me|dm:ann')).toBeNull();
  sockets.last().accept();
  await clock.advance(0);
  expect(take('hello')[0]).not.toHaveProperty('sessionToken');
  expect(await disk.secureStore.get('rozerivu.sessionToken')).toBeNull();
});

test.each([
  ['expired', 'me', true],
  ['expired', 'eve', false],
  ['revoked', 'me', false],
])('after a session was %s, what %s had not sent is there: %s', async (reason, id, isThere) => {
  const disk = createDisk();
  const { phone, session, sockets, clock, signIn, deliver, take } = await start({
    disk,
    auth: { login: async () => ({ ok: true, token: 'new', self: { id, displayName: id } as SelfUser }) },
  });
  await signIn();
  deliver(friends('ann'));
  await clock.advance(0);
  sockets.last().drop();
  phone.gateway.chat(ANN).send('Written offline');
  const draft = {
    text: 'Half',
    picked: [],
    tray: [],
    retention: null,
    uploadError: null,
    uploadRefusal: null,
  };
  phone.drafts.stashDraft('me|dm:ann', draft);
  await clock.advance(1000);
  sockets.last().accept();
  deliver({ type: 'rejected', reason: `session-${reason}` });
  await clock.advance(0);
  expect([session.state.phase, phone.drafts.peekDraft('me|dm:ann')]).toEqual(['signed-out', null]);

  expect(await session.login('a@b.c', 'x')).toBeNull();
  sockets.last().accept();
  await clock.advance(0);
  deliver({ type: 'auth-ok', self: { id, displayName: id }, sessionId: 't', features: {} });
  await clock.advance(0);
  await vi.waitFor(() =>
    expect(phone.drafts.peekDraft('me|dm:ann')?.text).toBe(isThere ? 'Half' : undefined),
  );
  expect(take('dm-send')).toMatchObject(isThere ? [{ body: 'Written offline' }] : []);
  expect(phone.gateway.dms.unsent.size).toBe(isThere ? 1 : 0);
});

test('offline actions show a notice that they wait, once for several presses in a row', async () => {
  const { phone, sockets, clock, signIn, deliver, take } = await start();
  await signIn();
  deliver(friends('ann'), {
    type: 'dm',
    message: { id: 'm', ts: clock.now(), fromUserId: 'ann', toUserId: 'me', body: 'Hi' },
  });
  await clock.advance(0);
  sockets.last().drop();
  const { gateway, notices } = phone;
  const told: (string | null)[] = [];
  const end = notices.subscribe(() => told.push(notices.get().notice));
  gateway.chat(ANN).react('m', '👍', true);
  gateway.chat(ANN).remove('m');
  end();
  expect(told).toEqual([HAPPENS_ONCE_ONLINE]);
  expect(gateway.chat(ANN).history.messages[0]).toMatchObject({ body: 'Hi', leaving: true });
  await clock.advance(1000);
  await signIn();
  await clock.advance(0);
  expect(take('dm-delete')).toEqual([{ messageId: 'm' }]);
});

test('drafts are stored as soon as the app leaves the screen, until they are sent', async () => {
  const disk = createDisk();
  const composer = { text: 'Half a sentence', picked: [], tray: [], retention: null };
  const first = await start({ disk });
  await first.signIn();
  const stored = () => disk.secureStore.get('rozerivu.drafts.v1');
  first.phone.drafts.registerLiveComposer(
    'me|dm:ann',
    () => 'composer',
    () => composer,
  );
  first.appState.become('background');
  await vi.waitFor(async () => expect(await stored()).toContain('Half a sentence'));
  // A message that could not be sent meanwhile is stored, too, although no timer runs in the background.
  first.phone.drafts.stashDraft('me|dm:ben', {
    ...composer,
    text: 'Unsent',
    uploadError: null,
    uploadRefusal: null,
  });
  await vi.waitFor(async () => expect(await stored()).toContain('Unsent'));
  // The system ends the app here.
  first.stop();
  const next = await start({ disk });
  await next.signIn();
  const { drafts } = next.phone;
  await vi.waitFor(() => expect(drafts.peekDraft('me|dm:ann')?.text).toBe('Half a sentence'));
  for (const key of ['me|dm:ann', 'me|dm:ben'] as const) drafts.takeDraft(key);
  drafts.noteWriting();
  // The draft is deleted at once, as the app may also be ended right after sending.
  await vi.waitFor(async () => expect(await stored()).toBeNull());
});

test('a text that was sent is no draft any more once it is stored, whatever else is still being written', async () => {
  const { phone, disk, signIn } = await start();
  await signIn();
  const stored = () => disk.secureStore.get('rozerivu.drafts.v1');
  phone.drafts.handBack('me|dm:ann', textDraft({ text: 'Look', picked: [] }));
  await phone.carryDrafts();
  await pendingDone();
  expect(await stored()).toContain('Look');
  let endFilm = () => {};
  void notePending(new Promise<void>((resolve) => (endFilm = resolve)));
  phone.drafts.takeDraft('me|dm:ann');
  phone.drafts.noteWriting();
  phone.gateway.chat(ANN).send('Look');
  await vi.waitFor(async () => expect(await stored()).toBeNull()).finally(endFilm);
  expect(disk.documents.names()).toContain('outbox.bin');
});

test('the person is told of news, but not of what they are looking at or what is old', async () => {
  const { phone, signIn, deliver } = await start();
  await signIn();
  const asking = (requestedAt: number) => ({
    type: 'ai-permissions',
    permissions: [{ fromUserId: 'ann', state: 'pending', requestedAt }],
  });
  const message = (id: string) => ({
    type: 'dm',
    message: { id, ts: 1, fromUserId: 'ann', toUserId: 'me', body: 'Hi' },
  });
  deliver(friends('ann'), asking(1));
  expect(phone.notices.get().notice).toBeNull();
  deliver(asking(2));
  expect(phone.notices.get().notice).toContain('ANN wants to use AI');
  phone.navigation.go(openThread({ kind: 'dm', userId: 'ann' }));
  deliver(message('1'));
  expect(phone.notices.get().notice).toBeNull();
  phone.navigation.go(openThread({ kind: 'group', groupId: 'g' }));
  deliver(message('2'));
  expect(phone.notices.get().notice).toBe('New message from ANN');
  deliver({ type: 'group-error', error: 'not-allowed' });
  expect(phone.notices.get().notice).toMatch(/^That didn’t work in the group/);
});

test('a busy person gets no message notifications, and what was read on another device loses its own', async () => {
  const display = vi.spyOn(notifications, 'display').mockResolvedValue(true);
  const cancel = vi.spyOn(notifications, 'cancel').mockResolvedValue();
  const { signIn, deliver, appState } = await start();
  await signIn();
  deliver(friends('ann', 'ben'));
  appState.become('background');
  const self = { id: 'me', displayName: 'Me' };
  const from = (fromUserId: string) => ({
    type: 'dm',
    message: { id: fromUserId, ts: 1, fromUserId, toUserId: 'me', body: 'Hi' },
  });
  deliver({ type: 'self-updated', self: { ...self, notificationsPaused: true } }, from('ann'));
  deliver({ type: 'self-updated', self }, from('ben'));
  await vi.waitFor(() => expect(display).toHaveBeenCalled(), 5000);
  expect(display.mock.calls.map(([{ id }]) => id)).toEqual(['dm:ben']);
  deliver(
    { type: 'read-elsewhere', kind: 'group', id: 'g' },
    { type: 'read-elsewhere', kind: 'channel', id: 'general', communityId: 'club' },
  );
  // The other device has read only what came before the last message.
  deliver(
    { type: 'read-elsewhere', kind: 'dm', id: 'ben', unread: 1 },
    { type: 'read-elsewhere', kind: 'dm', id: 'ann' },
  );
  await vi.waitFor(() => expect(cancel.mock.calls.flat()).toContain('dm:ann'));
  expect(cancel.mock.calls.flat()).toEqual(expect.arrayContaining(['group:g', 'channel:club:general']));
  expect(cancel.mock.calls.flat()).not.toContain('dm:ben');
});

test('a missed call leaves a notification when the app is not in front, where a message would', async () => {
  const display = vi.spyOn(notifications, 'display').mockResolvedValue(true);
  const { phone, signIn, deliver, appState } = await start();
  await signIn();
  deliver(friends('ann', 'ben', 'cleo'));
  const miss = (userId: string) => {
    const from = { userId, displayName: userId, username: userId };
    deliver({ type: 'call-invite-in', from, roomId: userId });
    deliver({ type: 'call-cancelled', fromUserId: userId, roomId: userId });
  };
  miss('ann');
  appState.become('background');
  phone.prefs.set('messageNotifications', false);
  miss('ann');
  phone.prefs.set('messageNotifications', true);
  deliver({ type: 'conversation-muted', convoId: 'cleo', mutedUntil: Date.now() * 2 });
  miss('cleo');
  miss('ben');
  const told = () => display.mock.calls.map(([{ id, title, body }]) => `${id} ${title} ${body}`);
  await vi.waitFor(() => expect(told()).toContain('dm:ben BEN Missed call'), 5000);
  expect(told().filter((text) => text.endsWith('Missed call'))).toHaveLength(1);
});

test('a conversation that is gone stays closed, and one that is not loaded yet is awaited for a while', async () => {
  const { phone, signIn, deliver, clock } = await start();
  await signIn();
  const { navigation } = phone;
  navigation.go(setSearch(true));
  navigation.go(openThread({ kind: 'dm', userId: 'ann' }));
  deliver(friends('ben'));
  expect(navigation.get().thread).toEqual({ kind: 'dm', userId: 'ann' });
  deliver(friends('ann'));
  deliver(friends('ben'));
  expect(navigation.get()).toMatchObject({ thread: null, searchOpen: false });
  expect(phone.notices.get().notice).toBe("You're no longer friends with ANN.");
  deliver(friends('ann'));
  expect(navigation.get().thread).toBeNull();
  navigation.go(openThread({ kind: 'dm', userId: 'cleo' }));
  await clock.advance(10_000);
  expect([navigation.get().thread, phone.notices.get().notice]).toEqual([null, null]);
  navigation.go(openThread({ kind: 'dm', userId: 'ann' }));
  await phone.signOut();
  expect([navigation.get().thread, phone.notices.get().notice]).toEqual([null, null]);
});

test('uploads to a conversation that is gone end, and the person is told', async () => {
  const { phone, signIn, deliver } = await start();
  await signIn();
  const preview = { items: [], caption: 'Look', startedAt: 0 };
  const { sends } = phone.media;
  const group = (id: string) => ({ id, name: id, ownerId: 'me', members: [] });
  const channels = [{ id: 'general', name: 'general', kind: 'text', position: 0 }];
  const club = { id: 'club', name: 'Club', channels, roles: [] };
  const lists = [
    friends('ann', 'ben'),
    { type: 'group-list', groups: [group('hike')] },
    { type: 'community-list', communities: [club] },
  ];
  deliver(...lists);
  const others = sends.begin('me|dm:ben', preview)!;
  for (const [ref, gone] of [
    ['dm:ann', friends('ben')],
    ['group:hike', { type: 'group-removed', groupId: 'hike' }],
    ['chan:general', { type: 'community-removed', communityId: 'club' }],
  ] as const) {
    const send = sends.begin(`me|${ref}`, preview)!;
    phone.notices.clear();
    deliver(...lists);
    expect([ref, send.signal.aborted, phone.notices.get().notice]).toEqual([ref, false, null]);
    deliver(gone);
    expect([ref, send.signal.aborted, phone.notices.get().notice]).toEqual([ref, true, UNSENT_GONE]);
    send.end();
  }
  expect(others.signal.aborted).toBe(false);
});

test('a person who loses a channel or a community is told so, but not when signing out there', async () => {
  const { phone, signIn, deliver } = await start();
  await signIn({ chatSendNonce: true });
  const inClub = (...ids: string[]) => {
    const channels = ids.map((id, position) => ({ id, name: id, kind: 'text', position }));
    deliver({ type: 'community-list', communities: [{ id: 'club', name: 'Club', channels, roles: [] }] });
  };
  const look = (channelId: string) =>
    phone.navigation.go(openThread({ kind: 'channel', communityId: 'club', channelId }));
  inClub('general', 'plans');
  look('plans');
  inClub('general');
  expect([phone.navigation.get().thread, phone.notices.get().notice]).toEqual([
    null,
    'This channel is gone.',
  ]);
  look('general');
  expect(phone.notices.get().notice).toBeNull();
  deliver({ type: 'community-list', communities: [] });
  expect(phone.notices.get().notice).toBe("You're no longer in Club.");
  inClub('general');
  look('general');
  phone.notices.clear();
  phone.gateway.chat({ kind: 'channel', communityId: 'club', id: 'general' }).send('Hi');
  inClub();
  expect(phone.notices.get().notice).toBe("Couldn't send — that conversation is no longer available");
  inClub('general');
  phone.navigation.go(openThread({ kind: 'dm', userId: 'ann' }));
  phone.notices.clear();
  deliver({ type: 'community-removed', communityId: 'club' });
  expect(phone.notices.get().notice).toBe("You're no longer in Club.");
  const named = (name: string) => ({ id: name, name, channels: [], roles: [] });
  deliver({ type: 'community-list', communities: [named('Chess'), named('Choir')] });
  deliver({ type: 'community-list', communities: [] });
  expect(phone.notices.get().notice).toBe("You're no longer in Chess or Choir.");
  inClub('general');
  look('general');
  phone.notices.clear();
  await phone.signOut();
  expect([phone.navigation.get().thread, phone.notices.get().notice]).toEqual([null, null]);
});

test('a minimised call covers the screen again when the server refuses this version of the app', async () => {
  const { phone, signIn, deliver, sockets } = await start({ hosts: createCallDevices().hosts });
  await signIn();
  deliver(friends('ann'));
  const line = sockets.last();
  phone.onboarding.complete();
  phone.calls.call.get().joinDmCall(phone.gateway.people.friends[0]!, 'room');
  phone.callPlace.minimise();
  expect(phone.callPlace.get()).toBe('bar');
  line.deliver({ type: 'auth-failed', reason: 'update-required', minVersion: '9.0' });
  expect(phone.callPlace.get()).toBe('screen');
});

test('a tapped notification waits for the session, and for the community that it leads into', async () => {
  rememberNotificationTap('event:club:e1');
  const { phone, session, signIn, deliver } = await start();
  await signIn();
  expect(phone.navigation.get().events).toBeNull();
  const communities = [{ id: 'club', name: 'Club', channels: [], members: [], createdAt: 1 }];
  deliver({ type: 'community-list', communities });
  expect(phone.navigation.get().events).toEqual({ communityId: 'club', focusEventId: 'e1' });
  rememberNotificationTap('dm:ann');
  expect(phone.navigation.get().thread).toEqual({ kind: 'dm', userId: 'ann' });
  rememberNotificationTap('time:club:r1', 'approve');
  expect(phone.navigation.get()).toMatchObject({ thread: null, time: { communityId: 'club', view: 'home' } });
  deliver({
    type: 'community-list',
    communities: [{ ...communities[0], myPerms: { community: PERM.APPROVE_LEAVE } }],
  });
  rememberNotificationTap('time:club:r2', 'decline');
  expect(phone.navigation.get().time).toMatchObject({
    view: 'approvals',
    focusRequestId: 'r2',
    focusIntent: 'decline',
  });
  deliver({ type: 'community-list', communities: [] });
  expect(phone.navigation.get().time).toBeNull();
  session.onGatewayAuth(null, 'revoked');
  rememberNotificationTap('dm:ann');
  expect(phone.navigation.get().thread).toBeNull();
});

test('a tap that waits for its company does not close a conversation that was opened since', async () => {
  const { phone, signIn, deliver } = await start();
  await signIn();
  rememberNotificationTap('time:club:r1');
  phone.navigation.go(openThread({ kind: 'dm', userId: 'ann' }));
  const club = { id: 'club', name: 'Club', channels: [], members: [], createdAt: 1 };
  deliver({ type: 'community-list', communities: [club] });
  expect(phone.navigation.get()).toMatchObject({ time: null, thread: { userId: 'ann' } });
});

test('a phone that has a network again reconnects at once', async () => {
  const returns = createListeners<void>();
  const network = { ...thisDevice.network, onReturn: returns.add };
  const { sockets } = await start({ hosts: { network } });
  sockets.last().drop();
  returns.call();
  expect(sockets.sockets.length).toBe(2);
});

test.each([
  [`${HOME.replace('wss', 'https')}/invite/ef56`, 'EF56'],
  ['https://elsewhere.example/invite/ef56', null],
])(
  'the link that opened the app is an invite when it is of the person’s server: %s',
  async (opened, code) => {
    const { phone } = await start({ disk: createDisk(null), opened });
    expect(phone.links.get().pendingInviteCode).toBe(code);
  },
);

test('a message whose uploads were cut off by the end of the app is back in its composer', async () => {
  const disk = createDisk();
  await disk.media.write('sending/a', new Blob(['x']));
  const items = [{ id: 'a', name: 'a.webp', mime: 'image/webp', bytes: 1 }];
  const left = { id: 's', key: 'me|dm:ann', text: 'Look', picked: [], retention: null, items };
  await disk.secureStore.set('rozerivu.unfinishedSends.v1', JSON.stringify([left]));
  const { signIn, phone } = await start({ disk });
  await signIn();
  await vi.waitFor(() => expect(phone.drafts.peekDraft('me|dm:ann')?.text).toBe('Look'));
  expect(phone.drafts.peekDraft('me|dm:ann')).toMatchObject({ tray: items, uploadError: 'upload-failed' });
  await phone.signOut();
  await vi.waitFor(async () => expect(await disk.secureStore.get('rozerivu.unfinishedSends.v1')).toBeNull());
});
