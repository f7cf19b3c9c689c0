import { beforeEach, expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { type ComposerDraft, type DraftKey, DraftStore, draftOnClose, joinCaption } from './drafts';

const A: DraftKey = 'me|dm:a';
const clock = createFakeClock(1000);
let drafts: DraftStore;

beforeEach(() => {
  drafts = new DraftStore(clock);
});

const draft = (text: string, tray: string[] = [], more: Partial<ComposerDraft<string>> = {}) => ({
  text,
  tray,
  picked: [],
  retention: null,
  uploadError: null,
  uploadRefusal: null,
  ...more,
});

test('a stashed draft comes back once, and an empty one not at all', () => {
  drafts.stashDraft(A, draft('hi', ['1', '2']));
  drafts.stashDraft(A, draft('hi', ['2']));
  expect(drafts.takeDraft(A)).toEqual(draft('hi', ['2']));
  expect([drafts.takeDraft(A), drafts.peekDraft(null)]).toEqual([null, null]);
  drafts.stashDraft(A, draft('hi'));
  drafts.stashDraft(A, draft(' '));
  expect(drafts.peekDraft(A)).toBe(null);
});

test('however many drafts there are, each keeps its attachments', () => {
  const keys = Array.from({ length: 12 }, (_, n): DraftKey => `me|dm:${n}`);
  for (const key of keys) drafts.handBack(key, draft('', [key]));
  expect(keys.map((key) => drafts.peekDraft(key)?.tray)).toEqual(keys.map((key) => [key]));
});

test('a failed send returns to the open composer, or joins the stored draft', () => {
  const received: unknown[] = [];
  const receive = (back: unknown) => {
    received.push(back);
    return 'composer' as const;
  };
  const leave = drafts.registerLiveComposer<string>(A, receive);
  drafts.handBack(A, draft('late'));
  expect([received, drafts.peekDraft(A)]).toEqual([[draft('late')], null]);
  const leaveSecond = drafts.registerLiveComposer(A, () => receive('second'));
  leave();
  drafts.handBack(A, draft('late'));
  expect(received[1]).toBe('second');
  leaveSecond();

  const ann = { userId: 'a', name: 'Ann' };
  drafts.stashDraft(A, draft('new', ['n'], { picked: [ann], retention: '1d' }));
  drafts.handBack(
    A,
    draft('old', ['o'], {
      picked: [ann, { userId: 'b', name: 'Bo' }],
      retention: 'direct',
      uploadError: 'x',
    }),
  );
  expect(drafts.peekDraft(A)).toEqual(
    draft('new\nold', ['o', 'n'], {
      picked: [ann, { userId: 'b', name: 'Bo' }],
      retention: 'direct',
      uploadError: 'x',
    }),
  );
});

test.each([
  { usual: '30d', stored: '1d', returned: null, both: '1d' },
  { usual: '30d', stored: null, returned: '1d', both: '1d' },
  { usual: 'direct', stored: null, returned: '1d', both: null },
  { usual: 'direct', stored: '30d', returned: null, both: null },
] as const)('attachments that join a draft are kept no longer than either was to be: %o', (one) => {
  const { usual, stored, returned, both } = one;
  drafts = new DraftStore(clock, () => usual);
  drafts.stashDraft(A, draft('', ['a'], { retention: stored }));
  // Files that were picked just now have no retention of their own.
  drafts.handBack(A, draft('', ['b'], { leftOut: { dropped: 0, notice: null } }));
  expect(drafts.peekDraft(A)?.retention).toBe(stored);
  drafts.handBack(A, draft('', ['c'], { retention: returned }));
  expect(drafts.peekDraft(A)?.retention).toBe(both);
});

test('drafts end with their account', () => {
  drafts.handBack(A, draft('before anybody was recorded'));
  drafts.resetDraftsForAccount('me');
  drafts.stashDraft(A, draft('hi', ['1']));
  drafts.resetDraftsForAccount('me');
  drafts.handBack('other|dm:a', draft('x', ['3']));
  expect([drafts.peekDraft(A)?.text, drafts.peekDraft('other|dm:a')]).toEqual(['hi', null]);
  drafts.resetDraftsForAccount(null);
  drafts.handBack(A, draft('x', ['4']));
  drafts.stashDraft(A, draft('of a screen that closes late', ['5']));
  expect(drafts.peekDraft(A)).toBeNull();
});

test('what is half written in a secret chat stays in memory, and is nowhere among the drafts to be stored', () => {
  const key = 'me|secret:ann';
  drafts.resetDraftsForAccount('me');
  const leave = drafts.registerLiveComposer(
    key,
    () => 'composer',
    () => draft('the code'),
  );
  expect([drafts.writtenDrafts(), drafts.holdsSecretWords()]).toEqual([[], true]);
  leave();
  drafts.stashDraft(key, draft('the code is'));
  expect([drafts.writtenDrafts(), drafts.peekDraft(key)?.text]).toEqual([[], 'the code is']);
  drafts.resetDraftsForAccount('ben');
  expect([drafts.peekDraft(key), drafts.holdsSecretWords()]).toEqual([null, false]);
});

test('an update waits for drafts written lately', async () => {
  drafts.stashDraft(A, draft('hi'));
  const written = clock.now();
  expect([written, written + 1].map(drafts.anyDraftWithContent)).toEqual([true, false]);
});

test.each([
  ['a\nb', 'b', 'a\nb'],
  ['a\nbc', 'b', 'a\nbc\nb'],
  [' ', 'b', 'b'],
  ['a', ' ', 'a'],
])('joins the captions %j and %j', (stored, returned, joined) =>
  expect(joinCaption(stored, returned)).toBe(joined),
);

test('closing the composer during an edit keeps the text from before it', () => {
  const picked = [{ userId: 'a', name: 'Ann' }];
  const editing = { prevDraft: 'mine', prevPicked: picked };
  expect(draftOnClose({ text: 'edited', picked: [], tray: ['1'], editing })).toEqual({
    text: 'mine',
    picked,
    tray: ['1'],
  });
});
