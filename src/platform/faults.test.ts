import { expect, test, vi } from 'vitest';
import { takeFaults } from './doubles/faults';
import { logFault } from './faults';

test('a fault is told by its kind and its places, without a word of what it says', () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const quoting = new TypeError('no such friend: Ann\n    at home with Ben');
  logFault('[gateway] news', quoting);
  quoting.message = 'something else';
  logFault('[gateway] news', quoting);
  logFault('[gateway] news', 'Ann');
  const [first, second, third] = logged.mock.calls.map(([text]) => String(text));
  expect(first).toMatch(/^\[gateway\] news: TypeError\n\s+at .*faults\.test\.ts:\d+:\d+/);
  expect([second, third]).toEqual(['[gateway] news: TypeError', '[gateway] news: string']);
  expect(logged.mock.calls.join()).not.toMatch(/Ann|Ben/);
  expect(takeFaults()).toHaveLength(3);
  logged.mockRestore();
});
