import { expect, test, vi } from 'vitest';
import { takeFaults } from '../platform/doubles/faults';
import { Signal } from '../state/signal';
import { apiOf } from '../state/store';
import { createHub } from './hub';
import { fields, list, text, time } from './readers';
import { createSynchroniser, type FrameReaders } from './synchroniser';

const shared = { news: fields({ title: text }) };

function area(name: string, told: string[], more: { frames?: FrameReaders; hello?: () => object } = {}) {
  const say = (what: string) => {
    told.push(`${name} ${what}`);
    if (name === 'broken') throw new Error('odd record');
  };
  return createSynchroniser({
    api: apiOf(new Signal(), { name }),
    frames: shared,
    handlers: { news: () => say('heard') },
    reset: () => say('reset'),
    ...more,
  });
}

test('areas take their turn in their order, whatever fails in one of them', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const told: string[] = [];
  const hello = (more: object) => ({ hello: () => more });
  const hub = createHub({
    first: area('first', told, hello({ a: true })),
    broken: area('broken', told),
    last: area('last', told, hello({ b: true })),
  });
  hub.offer({ type: 'news', title: 'Hi' });
  hub.offer({ type: 'from-the-future' });
  hub.reset();
  expect(told).toEqual(
    ['heard', 'reset'].flatMap((what) => [`first ${what}`, `broken ${what}`, `last ${what}`]),
  );
  expect(takeFaults()).toEqual([
    '[gateway] handler broken failed on news: Error',
    '[gateway] reset of broken failed: Error',
  ]);
  expect([hub.hello(), hub.apis.last.name]).toEqual([{ a: true, b: true }, 'last']);
  error.mockRestore();
});

test('the log says once which field kept something from showing, and what this version doesn’t know', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const item = fields({ at: time });
  const frames = { news: fields({ first: item, items: list(fields({ item })) }) };
  const { read } = createHub({ area: area('one', [], { frames }) });
  const good = { at: 1 };
  const bad = { at: '2026-03-02T10:00' };
  const page = { type: 'news', first: good, items: [{ item: good }] };
  const pages = [page, { ...page, first: bad }, { ...page, items: [{ item: bad }, { item: good }] }];
  for (const frame of [...pages, ...pages, { type: 'from-the-future' }]) read(frame);
  expect(warn.mock.calls.flat()).toEqual([
    '[gateway] a news frame lacks what it needs: at, first',
    '[gateway] a news frame has parts that lack what they need: at, item',
    '[gateway] a from-the-future frame is of no type that this version knows',
  ]);
  warn.mockRestore();
});

test('no area reads a frame in a way of its own', () => {
  const own = { frames: { news: fields({ title: text }) } };
  expect(() => createHub({ one: area('one', []), other: area('other', [], own) })).toThrow('"other"');
  expect(() => area('deaf', [], { frames: {} })).toThrow('news');
});
