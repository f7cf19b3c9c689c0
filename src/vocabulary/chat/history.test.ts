import { describe, expect, it, test } from 'vitest';
import {
  type HistoryPage,
  MAX_RESYNC_CUTS,
  mergeHistoryPage,
  newestOf,
  type PageContext,
  pushResyncCut,
} from './history';

interface Message {
  readonly id: string;
  readonly ts: number;
}

const at = (...times: number[]): Message[] => times.map((ts) => ({ id: `m${ts}`, ts }));
const loaded = at(10, 20, 30);

describe('a history page merged into the loaded window', () => {
  it.each<[string, PageContext<Message>, HistoryPage<Message>, times: number[], flags: [boolean, boolean]]>([
    [
      'where it overlaps',
      { hasMore: true },
      { messages: at(40, 30), hasMore: true },
      [10, 20, 30, 40],
      [true, false],
    ],
    [
      'in place of it after a gap',
      { hasMore: false, cuts: [30] },
      { messages: at(50, 60), hasMore: true },
      [50, 60],
      [true, false],
    ],
    [
      'after a gap, before what came live since',
      { hasMore: true, cuts: [5, 20], cameLive: ({ ts }) => ts === 30 },
      { messages: at(25, 26), hasMore: true },
      [25, 26, 30],
      [true, false],
    ],
    [
      'after a gap, when what was loaded before it has been deleted',
      { hasMore: false, cuts: [5] },
      { messages: at(50, 60), hasMore: true },
      [10, 20, 30, 50, 60],
      [true, false],
    ],
    [
      'as a cut lies within the page',
      { hasMore: true, cuts: [30] },
      { messages: at(30, 40), hasMore: true },
      [10, 20, 30, 40],
      [true, false],
    ],
    [
      'at the start of a parked window',
      { hasMore: true, cuts: [7], hasMoreNewer: true },
      { messages: at(5), before: 10 },
      [5, 10, 20, 30],
      [false, true],
    ],
    [
      'in place of a parked window',
      { hasMore: false, hasMoreNewer: true },
      { messages: at(30, 40), hasMore: true },
      [30, 40],
      [true, false],
    ],
    [
      'in place of everything around a message',
      { hasMore: true },
      { messages: at(20, 15), aroundId: 'm20', hasMoreNewer: true },
      [15, 20],
      [false, true],
    ],
  ])('%s', (_, context, page, times, [hasMore, hasMoreNewer]) => {
    const merged = mergeHistoryPage({ messages: loaded, ...context }, page);
    expect({ ...merged, messages: merged.messages.map((m) => m.ts) }).toEqual({
      messages: times,
      hasMore,
      hasMoreNewer,
      gone: [],
    });
  });
});

test.each<[string, HistoryPage<Message>, left: number[]]>([
  ['up to the present', { messages: at(20), hasMore: true }, [10, 20, 40]],
  ['from its own oldest message on', { messages: at(15, 30), hasMore: true }, [10, 15, 30, 40]],
  ['for everything before it when there is no more', { messages: at(30) }, [30, 40]],
  ['for the whole conversation when it is empty', { messages: [] }, [40]],
  ['up to where it was asked for', { messages: at(10), before: 30, hasMore: true }, [10, 30, 40]],
  ['for nothing after what it was asked for', { messages: [], before: 20 }, [20, 30, 40]],
])('a history page speaks %s, but never for messages that came live since', (_, page, left) => {
  const window = [...loaded, ...at(40)];
  const { messages, gone } = mergeHistoryPage({ messages: window, cameLive: ({ ts }) => ts === 40 }, page);
  expect(messages.map((m) => m.ts)).toEqual(left);
  expect(gone).toEqual(window.filter((m) => !left.includes(m.ts)));
});

test('a history page without anything new changes nothing', () => {
  const { messages } = mergeHistoryPage({ messages: loaded }, { messages: at(20, 30), hasMore: true });
  expect(messages).toBe(loaded);
});

test('a history page that begins between messages of the same time leaves them in order', () => {
  const [first, ...others] = ['a', 'b', 'c'].map((id) => ({ id, ts: 10 }));
  const all = [first!, ...others];
  expect(mergeHistoryPage({ messages: all }, { messages: others, hasMore: true }).messages).toEqual(all);
});

test('messages of the same time stay in order when the server lists the newest first', () => {
  const all = [...at(5), { id: 'a', ts: 10 }, { id: 'b', ts: 10 }];
  expect(mergeHistoryPage({}, { messages: all.toReversed() }).messages).toEqual(all);
  expect([newestOf(all), newestOf(all.toReversed())]).toEqual([all.at(-1), all.at(-1)]);
  const live = { messages: at(20), cameLive: () => true };
  expect(mergeHistoryPage(live, { messages: all }).messages).toEqual([...all, ...at(20)]);
});

test('messages before a forgotten cut are dropped', () => {
  const upTo = (end: number) => at(...Array.from({ length: end }, (_, before) => before + 1));
  let cuts: readonly number[] = [];
  for (let end = 0; end < MAX_RESYNC_CUTS; end++) {
    const window = upTo(end);
    cuts = pushResyncCut(cuts, window).cuts;
    const again = pushResyncCut(cuts, window);
    expect([again.cuts, again.left]).toEqual([cuts, window]);
  }
  const { left } = pushResyncCut(cuts, upTo(99));
  expect([cuts.length, left[0]?.ts]).toEqual([MAX_RESYNC_CUTS, 2]);
});
