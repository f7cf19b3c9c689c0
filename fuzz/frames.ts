// The door for frames of every type: a whole phone that is signed in receives them.
import { callFrames } from '../src/calls/frames';
import { aiFrames } from '../src/gateway/ai/frames';
import { messageFrames } from '../src/gateway/chats/frames';
import { communityFrames } from '../src/gateway/community/frames';
import { connectionFrames } from '../src/gateway/line/frames';
import { peopleFrames } from '../src/gateway/people/frames';
import { directFrames } from '../src/media/direct/directFrames';
import { transferFrames } from '../src/media/relay/transferFrames';
import { mediaFrames } from '../src/media/sync/mediaFrames';
import { HOME, startTestPhone } from '../src/phone/doubles/phone';
import type { MobileGateway } from '../src/phone/mobileGateway';
import { log } from '../src/platform/log';
import { secretFrames } from '../src/secretchat/frames';
import { timeFrames } from '../src/time/frames';
import { workLocationFrames } from '../src/time/places/workLocationFrames';
import { eventCountdown, foldAgenda, upcomingEvents } from '../src/ui/community/events/eventRules';
import { buildConversationList } from '../src/ui/messages/inbox/conversationList';
import type { Frame } from '../src/vocabulary/chat/outbox';
import type { ChatPlace } from '../src/vocabulary/chat/places';
import { eventWhenLabel } from '../src/vocabulary/community/eventCalls';
import { dayKey } from '../src/vocabulary/dates/calendar';
import { dayLabel, fullDate, timeElsewhereLabel, timeLabel } from '../src/vocabulary/dates/timeLabels';
import { rosterSubLabel } from '../src/vocabulary/people/presence';
import { httpBase } from '../src/vocabulary/server';
import type { Door } from './fuzz';
import { recordFrames } from './recorded';

/** Frames that end the session; the phone would ignore whatever comes after them. */
const FAREWELLS = ['rejected', 'auth-failed'];

/** Frames of the types that the practice server doesn't send, filled with the fields of those that it does. */
function inventFrames(recorded: readonly Frame[]): Frame[] {
  const known = { ...connectionFrames, ...peopleFrames, ...messageFrames, ...communityFrames };
  const media = { ...mediaFrames, ...directFrames, ...transferFrames };
  const work = { ...timeFrames, ...workLocationFrames };
  const types = Object.keys({ ...known, ...aiFrames, ...callFrames, ...media, ...work, ...secretFrames });
  const fields = Object.assign({}, ...recorded);
  const sent = new Set(recorded.map(({ type }) => type));
  return types.filter((type) => !sent.has(type)).map((type) => ({ ...fields, type }));
}

/** Runs the rules with which screens read the account while they draw. */
function draw(g: MobileGateway, selfId: string, now: number): void {
  const { people, groups, communities } = g;
  buildConversationList({
    ...g,
    ...g.calls,
    selfId,
    friends: people.friends,
    summaries: g.conversations.list,
    blockedIds: new Set(people.blocked.map(({ userId }) => userId)),
  });
  for (const { status, lastSeen, customStatus, mobile } of people.friends) {
    rosterSubLabel(status, lastSeen, customStatus, mobile, now);
  }
  const places: ChatPlace[] = [
    ...people.friends.map(({ userId }) => ({ kind: 'dm', id: userId }) as const),
    ...Array.from(groups.all.keys(), (id) => ({ kind: 'group', id }) as const),
    ...[...communities.all.values()].flatMap(({ id: communityId, channels }) =>
      channels.map(({ id }) => ({ kind: 'channel', id, communityId }) as const),
    ),
  ];
  for (const place of places) {
    const newest = g.chat(place).history.messages.at(-1);
    if (newest) [dayLabel(newest.ts, now), timeLabel(newest.ts), fullDate(newest.editedAt ?? 0)];
  }
  for (const events of g.events.communityEvents.values()) {
    for (const { event } of foldAgenda(upcomingEvents(events, now), new Set())) {
      eventCountdown(event, now);
      eventWhenLabel(event, dayKey(now));
      if (event.timezone) timeElsewhereLabel(event.startsAt, event.timezone);
    }
  }
}

export async function frameDoor(): Promise<Door> {
  const { selfId, frames } = recordFrames();
  const failures: string[] = [];
  log.warn = (message) => {
    if (/ failed/.test(message)) failures.push(message);
  };
  log.info = () => {};
  const elsewhere = new Set<string>();
  globalThis.fetch = async (address) => {
    if (!String(address).startsWith(httpBase(HOME))) elsewhere.add(String(address));
    throw new Error('There is no network');
  };
  const { phone, clock, sockets, signIn, deliver, stop } = await startTestPhone();
  await signIn({ chatSendNonce: true, jumpToMessage: true });
  deliver({ type: 'self-updated', self: { id: selfId } }, ...frames);
  const samples = [...frames, ...inventFrames(frames)].filter(({ type }) => !FAREWELLS.includes(type));
  let taken = 0;
  return {
    name: 'a frame',
    samples,
    enter(thing, timed) {
      failures.length = 0;
      timed(() => sockets.last().deliver(thing as object));
      if (++taken % 20 === 0) timed(() => draw(phone.gateway, selfId, clock.now()));
      return failures[0];
    },
    async leave() {
      await clock.advance(60_000);
      stop();
      for (const { url } of sockets.sockets) if (url !== HOME) elsewhere.add(url);
      return [...elsewhere].map((address) => `something was opened: ${address}`);
    },
  };
}
