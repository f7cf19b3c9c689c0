import { beforeEach, describe, expect, test, vi } from 'vitest';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import type { Frame } from '../../vocabulary/chat/outbox';
import { createOpenLine } from '../doubles/openLine';
import { createEventSync, type EventSync } from './eventSync';

let clock: FakeClock;
let sent: Frame[];
let line: ReturnType<typeof createOpenLine>;
let live: boolean | Promise<boolean>;
let sync: EventSync;
const onEventRoom = vi.fn();

beforeEach(() => {
  clock = createFakeClock();
  line = createOpenLine(clock);
  sent = line.sent;
  live = true;
  onEventRoom.mockClear();
  sync = createEventSync({
    ...line,
    clock,
    selfId: () => 'me',
    onEventRoom,
    awaitLive: async () => live,
  });
});

const event = (id: string, startsAt: number, more = {}) => ({ id, communityId: 'k', startsAt, ...more });
const community = (id: string, mask = 1) => ({
  id,
  channels: [{ id: `${id}-c` }],
  myPerms: { community: 1, channels: { [`${id}-c`]: mask } },
});
const list = (...ids: string[]) =>
  sync.handle({ type: 'community-list', communities: ids.map((id) => community(id)) });
const events = (communityId: string, ...all: object[]) =>
  sync.handle({ type: 'community-events', communityId, events: all });
const shown = () => [...sync.api.communityEvents.keys()];
const asked = () => sent.splice(0).map(({ type, communityId, reqId }) => communityId ?? reqId ?? type);

test('the person’s answer to an event shows at once, and over older lists until the server has it', () => {
  const answer = () =>
    sync.api.communityEvents.get('k')?.[0]?.attendees?.find(({ userId }) => userId === 'me')?.rsvp;
  const old = event('e', 1, { attendees: [{ userId: 'me', rsvp: 'yes' }] });
  events('k', old);
  for (const rsvp of ['no', 'yes', 'maybe'] as const) {
    sync.api.rsvpCommunityEvent('k', 'e', rsvp);
    expect(answer()).toBe(rsvp);
  }
  // This list was made before the server had the answer.
  events('k', old);
  expect(answer()).toBe('maybe');
  line.hear();
  events('k', old);
  expect(answer()).toBe('yes');
  sync.api.rsvpCommunityEvent('k', 'e', 'no');
  sync.handle({ type: 'community-error', for: 'community-event-rsvp', error: 'Not allowed' });
  line.hear();
  events('k', old);
  expect(answer()).toBe('yes');
});

test('events are listed by their start, in whatever order they come', () => {
  const listed = () => sync.api.communityEvents.get('k')?.map(({ id }) => id);
  events('k', event('late', 3), event('early', 1));
  expect(listed()).toEqual(['early', 'late']);
  sync.handle({ type: 'community-event-upsert', communityId: 'k', event: event('between', 2) });
  expect(listed()).toEqual(['early', 'between', 'late']);
});

describe('joining the call of an event', () => {
  test('shares one request and one answer', async () => {
    const both = [sync.api.joinCommunityEvent('k', 'e'), sync.api.joinCommunityEvent('k', 'e')];
    expect(sync.api.joiningEvents.get('e')).toBe(true);
    await clock.advance(0);
    expect(sent).toEqual([{ type: 'community-event-join', communityId: 'k', eventId: 'e' }]);
    sync.handle({ type: 'community-event-room', communityId: 'k', eventId: 'e', roomId: 'r' });
    expect(await Promise.all(both)).toEqual([{ ok: true }, { ok: true }]);
    expect(onEventRoom.mock.calls).toEqual([['k', 'e', 'r', true]]);
    expect([sync.api.joiningEvents.size, clock.pending]).toEqual([0, 0]);
  });

  test('ends after 30 seconds, and a room that comes later counts as not asked for', async () => {
    const join = sync.api.joinCommunityEvent('k', 'e');
    await clock.advance(30_000);
    expect(await join).toMatchObject({ reason: 'no-reply' });
    sync.handle({ type: 'community-event-room', communityId: 'k', eventId: 'e', roomId: 'r' });
    expect(onEventRoom).toHaveBeenLastCalledWith('k', 'e', 'r', false);
  });

  test.each([
    ['refused', () => sync.handle({ type: 'community-error', error: 'any' })],
    ['dropped', () => sync.handle({ type: 'auth-ok' })],
    ['offline', () => sync.reset()],
    ['no-reply', () => {}],
  ])('ends as %s', async (reason, cause) => {
    const join = sync.api.joinCommunityEvent('k', 'e');
    await clock.advance(0);
    cause();
    await clock.advance(20_000);
    expect(await join).toEqual({ ok: false, reason });
  });

  test('outlives an error that came before it was sent', async () => {
    let connect = (_: boolean) => {};
    live = new Promise((resolve) => (connect = resolve));
    void sync.api.joinCommunityEvent('k', 'e');
    sync.handle({ type: 'community-error', error: 'any' });
    connect(true);
    await clock.advance(0);
    expect(sent).toHaveLength(1);
  });
});

test('a held list follows single events in the order of their start, others stay unknown', () => {
  const upsert = (communityId: string, one: object) =>
    sync.handle({ type: 'community-event-upsert', communityId, event: one });
  events('k', event('a', 1), event('b', 2));
  upsert('k', event('c', 0));
  upsert('k', event('a', 3));
  upsert('other', event('x', 0));
  sync.handle({ type: 'community-event-removed', communityId: 'k', eventId: 'b' });
  expect(sync.api.communityEvents.get('k')?.map(({ id }) => id)).toEqual(['c', 'a']);
  expect(shown()).toEqual(['k']);
});

test('the events looked at are asked for again after a reconnect and when the rights change', () => {
  const upsert = (mask: number) => sync.handle({ type: 'community-upsert', community: community('k', mask) });
  list('k', 'l');
  sync.api.requestCommunityEvents('k');
  sync.api.pinCommunityEvents('l');
  asked();
  upsert(1);
  expect(asked()).toEqual([]);
  upsert(3);
  expect(asked()).toEqual(['k']);
  events('k');
  upsert(3);
  expect(asked()).toEqual([]);
  sync.handle({ type: 'auth-ok' });
  expect(asked()).toEqual(['k', 'l']);
  events('k');
  events('l');
  list('l');
  expect(shown()).toEqual(['l']);
  sync.handle({ type: 'community-removed', communityId: 'l' });
  sync.handle({ type: 'auth-ok' });
  expect([shown(), asked()]).toEqual([[], []]);
});

test('an event list that may be out of date is dropped unless somebody looks at it', () => {
  list('k', 'l', 'm');
  for (const id of ['k', 'l', 'm']) events(id);
  sync.api.requestCommunityEvents('k');
  sync.handle({ type: 'community-upsert', community: community('l', 3) });
  expect(shown()).toEqual(['k', 'm']);
  sync.handle({ type: 'auth-ok' });
  expect(shown()).toEqual(['k']);
});

describe('my events', () => {
  const done = (reqId: string, ...skipped: string[]) =>
    sync.handle({ type: 'my-events-done', reqId, skipped });

  test('are ready once all requests are answered, and name what was left out', () => {
    sync.api.requestMyEvents([]);
    expect(sync.api.myEvents.state).toBe('idle');
    sync.api.requestMyEvents(Array.from({ length: 150 }, (_, i) => `k${i}`));
    expect(sent[0]?.communityIds).toHaveLength(100);
    sync.api.requestMyEvents();
    sync.api.requestMyEvents();
    expect(asked()).toEqual(['me1', 'me2']);
    done('me1', 'k');
    expect(sync.api.myEvents.state).toBe('loading');
    done('me2', 'l');
    expect(sync.api.myEvents).toEqual({ state: 'ready', skipped: ['k', 'l'] });
    events('k');
    expect(sync.api.myEvents).toEqual({ state: 'ready', skipped: ['l'] });
  });

  test('that may be wrong after a reconnect are hidden when no answer comes', async () => {
    list('k', 'l', 'm');
    for (const id of ['k', 'l', 'm']) events(id);
    sync.api.requestMyEvents();
    done('me1');
    sync.handle({ type: 'auth-ok' });
    events('k');
    sync.handle({ type: 'my-events-done', skipped: ['l'] });
    expect(shown()).toEqual(['k', 'm']);
    await clock.advance(20_000);
    expect(shown()).toEqual(['k']);
    expect(sync.api.myEvents).toEqual({ state: 'failed', skipped: ['l'] });
  });
});
