import { beforeEach, expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { type ComposerDraft, type DraftKey, DraftStore, draftOnClose, joinCaption } from './drafts';

const A: DraftKey = 'me|dm:a';
const clock = createFakeClock(1000);
let drafts: DraftStore;
let released: string[];
const release = (item: string) => void released.push(item);

beforeEach(() => {
  drafts = new DraftStore(clock);
  released = [];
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

test('a stashed draft comes back once and frees only what it dropped', () => {
  drafts.stashDraft(A, draft('hi', ['1', '2']), release);
  drafts.stashDraft(A, draft('hi', ['2']), release);
  expect(released).toEqual(['1']);
  expect(drafts.takeDraft(A)).toEqual(draft('hi', ['2']));
  expect([drafts.takeDraft(A), drafts.peekDraft(null)]).toEqual([null, null]);
  drafts.clearAllDrafts();
  expect(released).toEqual(['1']);

  drafts.stashDraft(A, draft('hi'), release);
  drafts.stashDraft(A, draft(' '), release);
  expect(drafts.peekDraft(A)).toBe(null);
});

test('however many drafts there are, each keeps its attachments', () => {
  const keys = Array.from({ length: 12 }, (_, n): DraftKey => `me|dm:${n}`);
  for (const key of keys) drafts.handBack(key, draft('', [key]), release);
  expect(released).toEqual([]);
  expect(keys.map((key) => drafts.peekDraft(key)?.tray)).toEqual(keys.map((key) => [key]));
});

test('a failed send returns to the open composer, or joins the stored draft', () => {
  const received: unknown[] = [];
  const receive = (back: unknown) => {
    received.push(back);
    return 'composer' as const;
  };
  const leave = drafts.registerLiveComposer<string>(A, receive);
  drafts.handBack(A, draft('late'), release);
  expect([received, drafts.peekDraft(A)]).toEqual([[draft('late')], null]);
  const leaveSecond = drafts.registerLiveComposer(A, () => receive('second'));
  leave();
  drafts.handBack(A, draft('late'), release);
  expect(received[1]).toBe('second');
  leaveSecond();

  const ann = { userId: 'a', name: 'Ann' };
  drafts.stashDraft(A, draft('new', ['n'], { picked: [ann], retention: '1d' }), release);
  drafts.handBack(
    A,
    draft('old', ['o'], {
      picked: [ann, { userId: 'b', name: 'Bo' }],
      retention: 'direct',
      uploadError: 'x',
    }),
    release,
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
  drafts.stashDraft(A, draft('', ['a'], { retention: stored }), release);
  // Files that were picked just now have no retention of their own.
  drafts.handBack(A, draft('', ['b'], { leftOut: { dropped: 0, notice: null } }), release);
  expect(drafts.peekDraft(A)?.retention).toBe(stored);
  drafts.handBack(A, draft('', ['c'], { retention: returned }), release);
  expect(drafts.peekDraft(A)?.retention).toBe(both);
});

test('drafts end with their account', () => {
  drafts.handBack(A, draft('before anybody was recorded'), release);
  drafts.resetDraftsForAccount('me');
  drafts.stashDraft(A, draft('hi', ['1', 'bad', '2']), (item) => {
    if (item === 'bad') throw new Error('gone');
    release(item);
  });
  drafts.resetDraftsForAccount('me');
  drafts.handBack('other|dm:a', draft('x', ['3']), release);
  expect([released, drafts.peekDraft('other|dm:a')]).toEqual([['3'], null]);
  drafts.resetDraftsForAccount(null);
  drafts.handBack(A, draft('x', ['4']), release);
  drafts.stashDraft(A, draft('of a screen that closes late', ['5']), release);
  expect([released, drafts.peekDraft(A)]).toEqual([['3', '1', '2', '4', '5'], null]);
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
  drafts.stashDraft(key, draft('the code is'), release);
  expect([drafts.writtenDrafts(), drafts.peekDraft(key)?.text]).toEqual([[], 'the code is']);
  drafts.resetDraftsForAccount('ben');
  expect([drafts.peekDraft(key), drafts.holdsSecretWords()]).toEqual([null, false]);
});

test('an update waits for drafts written lately', async () => {
  drafts.stashDraft(A, draft('hi'), release);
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
