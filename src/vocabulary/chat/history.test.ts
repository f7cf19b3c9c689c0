import { describe, expect, it } from 'vitest';
import { mergeHistoryPage, pushResyncCut } from './history';

describe('history pages', () => {
  const at = (...times: number[]) => times.map((ts) => ({ id: `m${ts}`, ts }));
  const loaded = at(10, 20, 30);

  it.each([
    [
      'a newest page that overlaps',
      { messages: at(40, 30) },
      true,
      undefined,
      false,
      [10, 20, 30, 40],
      true,
      false,
    ],
    [
      'a newest page after a gap',
      { messages: at(50, 60), hasMore: true },
      false,
      [30],
      false,
      [50, 60],
      true,
      false,
    ],
    [
      'a gap with live messages after it',
      { messages: at(25, 26) },
      true,
      [5, 20],
      false,
      [25, 26, 30],
      false,
      false,
    ],
    [
      'a cut that the page reaches over',
      { messages: at(30, 40) },
      true,
      [30],
      false,
      [10, 20, 30, 40],
      true,
      false,
    ],
    [
      'an older page while parked',
      { messages: at(5), before: 10 },
      true,
      [7],
      true,
      [5, 10, 20, 30],
      false,
      true,
    ],
    [
      'a newest page while parked',
      { messages: at(30, 40), hasMore: true },
      false,
      undefined,
      true,
      [30, 40],
      true,
      false,
    ],
    [
      'a page around a message',
      { messages: at(20, 15), aroundId: 'm20', hasMoreNewer: true },
      true,
      undefined,
      false,
      [15, 20],
      false,
      true,
    ],
  ])('%s', (_, page, hadMore, cuts, parked, times, hasMore, hasMoreNewer) => {
    const merged = mergeHistoryPage(loaded, page, hadMore, cuts, parked);
    expect({ ...merged, messages: merged.messages.map((m) => m.ts) }).toEqual({
      messages: times,
      hasMore,
      hasMoreNewer,
    });
  });

  it('keeps the first cut and the newest ones, and forgets unloaded conversations', () => {
    let cuts = pushResyncCut(new Map([['gone', [1]]]), new Map([['ann', at(1)]]));
    for (let ts = 1; ts <= 33; ts++) cuts = pushResyncCut(cuts, new Map([['ann', at(ts)]]));
    expect([...cuts.keys()]).toEqual(['ann']);
    expect(cuts.get('ann')).toEqual([1, ...Array.from({ length: 31 }, (_, i) => i + 3)]);
  });
});
