// A lively conversation of any length, for tests and measurements.
import { Signal } from '../../../state/signal';
import type { Conversation, ThreadMessage } from '../conversation';
import type { ThreadAuthor } from '../threadAuthors';

const MINUTE = 60_000;

const people: Readonly<Record<string, ThreadAuthor>> = {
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

/** All about a message follows from its position in the conversation. */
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

const nothing = () => {};

/** A group in which nothing happens. */
const quiet = () => ({
  selfUserId: 'me',
  title: 'Saturday crew',
  ref: 'group:crew' as const,
  emptyText: 'No messages yet.',
  history: {
    messages: [],
    isLoaded: true,
    hasMore: false,
    hasMoreNewer: false,
    clearLanding: nothing,
    request: nothing,
    loadOlder: nothing,
    setActive: nothing,
    see: nothing,
  },
  people: {
    senderAuthor: (userId: string) => people[userId],
    resolveAuthor: (userId: string) => (userId === 'me' ? { name: 'You', isBot: false } : people[userId]),
    blockedIds: new Set<string>(),
    typingNames: [],
    seenBy: [],
  },
  writing: {
    canPost: true,
    canAttach: true,
    placeholder: 'Message Saturday crew',
    textCap: 2000,
    mentionCandidates: [],
    send: nothing,
    sendTyping: nothing,
  },
  actions: { react: nothing },
  unsent: { sends: [], retry: nothing, discard: nothing },
});

type Part = 'history' | 'people' | 'writing' | 'actions' | 'unsent';

export type ConversationChange = Partial<Omit<Conversation, Part>> & {
  readonly [P in Part]?: Partial<Conversation[P]>;
};

export interface SampleConversation extends Conversation {
  /** Replaces the given fields, also those inside a part. */
  set(change: ConversationChange): void;
}

export function sampleConversation(start: ConversationChange = {}): SampleConversation {
  const signal = new Signal();
  const conversation = {
    ...quiet(),
    subscribe: signal.subscribe,
    set({ history, people, writing, actions, unsent, ...rest }: ConversationChange) {
      Object.assign(conversation.history, history);
      Object.assign(conversation.people, people);
      Object.assign(conversation.writing, writing);
      Object.assign(conversation.actions, actions);
      Object.assign(conversation.unsent, unsent);
      Object.assign(conversation, rest);
      signal.changed();
    },
  };
  conversation.set(start);
  return conversation;
}
