// A person answers a question and then changes their mind. The server has the first answer, but could not say so.
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { aiOf, draftList, newRequest, setPermission, tell } from '../../practice-server/ai/aiRecords';
import { dmKey, threadOf } from '../../practice-server/chats/chatRecords';
import { tellFriendLists } from '../../practice-server/people/friends';
import { type Practice, startPractice } from '../../practice-server/practiceDevice';
import { AI_TURNED_OFF_BEFORE, DRAFT_DISCARDED_BEFORE, DRAFT_SENT_BEFORE } from './ai/lateAnswers';
import type { Device } from './doubles/device';
import { createDevices, type Devices } from './doubles/devices';
import { REQUEST_GONE } from './people/friendSync';

let practice: Practice;
let devices: Devices;

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  practice = await startPractice();
  devices = createDevices(practice);
});
afterEach(async () => {
  devices.end();
  await practice.end();
  vi.restoreAllMocks();
});

const accountOf = (name: string) => practice.world.accounts.get(practice.userId(name))!;
const [ada, ben, emil] = ['ada', 'ben', 'emil'].map((name) => () => accountOf(name)) as [
  () => ReturnType<typeof accountOf>,
  () => ReturnType<typeof accountOf>,
  () => ReturnType<typeof accountOf>,
];

interface Question {
  readonly lost: readonly string[];
  ask(): void;
  isAsked(device: Device): unknown;
  answer(device: Device, yes: boolean): void;
  /** The answer that the server has; undefined while it has none. */
  outcome(): boolean | undefined;
}

const draft = { id: 'd1', target: { kind: 'dm', userId: '' }, tokenName: 'Helper', body: 'Lunch?' } as const;
const isPosted = () =>
  threadOf(practice.world, dmKey(ada().id, ben().id)).messages.some(({ body }) => body === draft.body);

const questions = {
  'a draft of one’s own AI': {
    lost: ['ai-draft-result', 'ai-drafts'],
    ask() {
      const { hub } = practice.server;
      setPermission(ben(), { ...newRequest(ada().id, 1), state: 'allowed' }, hub);
      aiOf(ada()).drafts.push({ ...draft, target: { kind: 'dm', userId: ben().id } });
      tell(ada(), draftList, hub);
    },
    isAsked: ({ syncs }) => syncs.ai.aiDrafts?.length,
    answer: ({ syncs }, yes) => (yes ? syncs.ai.sendAiDraft('d1') : syncs.ai.discardAiDraft('d1')),
    outcome: () => (aiOf(ada()).drafts.length > 0 ? undefined : isPosted()),
  },
  'a friend’s AI': {
    lost: ['ai-permissions'],
    ask: () => setPermission(ada(), newRequest(ben().id, practice.world.now()), practice.server.hub),
    isAsked: ({ syncs }) => syncs.ai.aiPermissions?.length,
    answer({ syncs }, yes) {
      const { requestedAt } = syncs.ai.aiPermissions![0]!;
      syncs.ai.setAiPermission(ben().id, yes, 'pending', requestedAt);
    },
    outcome() {
      const state = aiOf(ada()).permissions.get(ben().id)?.state;
      return state === 'pending' ? undefined : state === 'allowed';
    },
  },
  'a friend request': {
    lost: ['friend-list'],
    ask() {
      emil().asked.add(ada().id);
      tellFriendLists([ada().id], practice.server.hub);
    },
    isAsked: ({ syncs }) => syncs.people.incoming.length,
    answer: ({ syncs }, yes) => syncs.people.respondFriend(emil().id, yes),
    outcome: () => (emil().asked.has(ada().id) ? undefined : ada().friends.has(emil().id)),
  },
} satisfies Record<string, Question>;

test.each([
  ['a draft of one’s own AI', true, true, DRAFT_SENT_BEFORE],
  ['a draft of one’s own AI', false, false, DRAFT_DISCARDED_BEFORE],
  ['a friend’s AI', true, false, undefined],
  ['a friend’s AI', false, true, undefined],
  ['a friend request', true, false, undefined],
  ['a friend request', false, false, REQUEST_GONE],
  ['a friend’s AI', true, false, undefined, 'restarts'],
  ['a friend request', true, false, undefined, 'restarts'],
  ['a friend request', false, false, REQUEST_GONE, 'restarts'],
] as const)(
  '%s, first answered %s and then the opposite, ends as %s with the notice: %s %s',
  async (...row) => {
    const [about, first, outcome, told, restarts] = row;
    const question: Question = questions[about];
    const { mischief } = practice.server;
    const kept = devices.signIn('ada');
    let device = devices.start(kept);
    await devices.until(() => device.isAuthed && device.syncs.ai.aiPermissions);
    question.ask();
    await devices.until(() => question.isAsked(device));
    const lost = [...question.lost, 'pong'];
    for (const type of lost) mischief.swallow(type, Number.POSITIVE_INFINITY);
    question.answer(device, first);
    await devices.until(() => question.outcome() === first);
    mischief.silent = true;
    // Nothing seems to happen, and so they press again.
    for (const _ of ['first', 'second']) question.answer(device, !first);
    for (const type of lost) mischief.swallow(type, 0);
    practice.server.dropSockets();
    await devices.until(() => !device.isAuthed);
    if (restarts) {
      device.end();
      device = devices.start(kept);
    }
    mischief.silent = false;
    await device.clock.advance(1000);
    await devices.until(() => device.isAuthed && question.outcome() === outcome);
    if (told) await devices.until(() => device.notices.length > 0);
    expect(device.notices).toEqual(told ? [told] : []);
  },
);

test('a friend’s AI that another device has declined stays declined, and the person is told so', async () => {
  const question = questions['a friend’s AI'];
  const device = devices.start(devices.signIn('ada'));
  await devices.until(() => device.isAuthed && device.syncs.ai.aiPermissions);
  question.ask();
  await devices.until(() => question.isAsked(device));
  const { requestedAt } = device.syncs.ai.aiPermissions![0]!;
  practice.server.mischief.swallow('ai-permissions');
  setPermission(
    ada(),
    { ...newRequest(ben().id, requestedAt), state: 'declined', decidedAt: requestedAt + 1 },
    practice.server.hub,
  );
  question.answer(device, true);
  await devices.until(() => device.notices.length > 0);
  expect([device.notices, question.outcome()]).toEqual([[AI_TURNED_OFF_BEFORE], false]);
});
