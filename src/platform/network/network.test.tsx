import { expect, test, vi } from 'vitest';
import { network } from './network';

test('another network is told of, though the browser was never offline', () => {
  const { connection } = navigator as Navigator & { connection: EventTarget };
  let type = 'wifi';
  Object.defineProperty(connection, 'type', { configurable: true, get: () => type });
  const returned = vi.fn();
  const leave = network.onReturn(returned);
  for (const next of ['wifi', 'cellular', 'none', 'wifi']) {
    type = next;
    connection.dispatchEvent(new Event('change'));
  }
  expect(returned).toHaveBeenCalledTimes(2);
  leave();
});
