import { expect, test, vi } from 'vitest';
import { takeFaults } from '../platform/doubles/faults';
import { Signal } from '../state/signal';
import { apiOf } from '../state/store';
import { createHub } from './hub';
import { fields, text } from './readers';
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

test('no area reads a frame in a way of its own', () => {
  const own = { frames: { news: fields({ title: text }) } };
  expect(() => createHub({ one: area('one', []), other: area('other', [], own) })).toThrow('"other"');
  expect(() => area('deaf', [], { frames: {} })).toThrow('news');
});
