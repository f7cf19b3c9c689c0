// A lively conversation of any length, for tests and measurements.
import type { ThreadAuthor, ThreadMessage, ThreadScreenProps } from '../threadTypes';

const MINUTE = 60_000;

export const people: Readonly<Record<string, ThreadAuthor>> = {
  noor: { name: 'Noor', isBot: false, profile: { userId: 'noor', displayName: 'Noor' } },
  ivo: { name: 'Ivo', isBot: false, profile: { userId: 'ivo', displayName: 'Ivo' } },
  poll: { name: 'Pollster', isBot: true },
};

const BODIES = [
  'Morning! Did anybody book the boat for Saturday?',
  'Not yet. Shall I call them at lunch?',
  'Yes **please**, and ask about the _small_ one too.',
  'ok',
  'The forecast says sunny with a light breeze in the afternoon, so everybody should be fine even without a jacket. I would still bring one: last year it turned cold within the hour, and half of us were soaked.',
  '🎉',
  'Here is the list:\n\n1. Life vests for six\n2. Lunch, no nuts\n3. Sun cream',
  'See https://weather.example/harbour 😀',
  'Looks good to me 👍',
  '```js\nconst crew = people.filter((p) => p.swims);\nconsole.log(crew.length);\n```',
  '> Bring a towel\n\nWill do',
];
const SENDERS = ['noor', 'noor', 'me', 'ivo', 'me', 'me', 'noor', 'ivo'];

const pick = <T>(list: readonly T[], i: number): T => list[i % list.length]!;

/** Its place in the conversation decides everything about a message. */
export function sampleMessage(i: number, more: Partial<ThreadMessage> = {}): ThreadMessage {
  const fromUserId = pick(SENDERS, i);
  return {
    id: `m${i}`,
    ts: new Date(2026, 2, 1, 8).getTime() + i * 3 * MINUTE,
    fromUserId,
    body: pick(BODIES, i * 7),
    ...(i % 9 === 4 && { replyTo: { id: `m${i - 3}`, fromUserId: 'noor', body: pick(BODIES, i) } }),
    ...(i % 11 === 3 && { reactions: [{ emoji: '👍', userId: 'ivo' }] }),
    ...more,
  };
}

export const sampleMessages = (from: number, to: number): ThreadMessage[] =>
  Array.from({ length: to - from }, (_, i) => sampleMessage(from + i));

/** The group as its screen hands it to the thread. */
export const sampleScreen: ThreadScreenProps = {
  title: 'Saturday crew',
  onBack: () => {},
  selfUserId: 'me',
  conversationRef: 'group:crew',
  messages: [],
  hasMore: false,
  onLoadOlder: () => {},
  emptyText: 'No messages yet.',
  onSend: () => {},
  placeholder: 'Message Saturday crew',
  senderAuthor: (userId) => people[userId],
  resolveAuthor: (userId) => (userId === 'me' ? { name: 'You', isBot: false } : people[userId]),
  onReact: () => {},
};
