import { expect, test } from 'vitest';
import { createTimeDesk } from './doubles/timeDesk';
import { createInFlight } from './inFlight';

test('a write ends by its effect, by the refusal of its very record, or without a word after ten seconds', async () => {
  const { clock, gateway, refuse } = createTimeDesk();
  const flight = createInFlight(gateway, clock, 'leave-request-cancel', 'r1');
  flight.start();
  refuse('leave-request-cancel', 'Not yours.', 'r2');
  expect(flight.get().busy).toBe(true);
  refuse('leave-request-cancel', 'Too late.', 'r1');
  expect(flight.get()).toEqual({ busy: false, error: 'Too late.' });
  flight.start();
  await clock.advance(9000);
  flight.start();
  await clock.advance(1000);
  expect(flight.get()).toEqual({ busy: false, error: null });
  refuse('leave-request-cancel', 'Later still.', 'r1');
  flight.start();
  flight.settle();
  expect([flight.get(), clock.pending]).toEqual([{ busy: false, error: null }, 0]);
});
