import { expect, test } from 'vitest';
import type { NotKept } from '../account/outboxFiles';
import { createStore } from '../state/store';
import { tellOfNotKept } from './notKept';

test('the person is told once that messages cannot be stored, and only without a connection', () => {
  const notKept = createStore<NotKept | null>(null);
  const connection = createStore({ authed: true });
  const told: string[] = [];
  tellOfNotKept(notKept, connection, { showNotice: (text) => told.push(text) });
  notKept.set('no-room');
  expect(told).toEqual([]);
  for (const authed of [false, true, false]) connection.set({ authed });
  const [full, broken] = [
    'No room left on this device. Keep Rozerivu open until your messages are sent.',
    'What you write can’t be kept on this device right now. Keep Rozerivu open until your messages are sent.',
  ];
  expect(told).toEqual([full]);
  for (const reason of [null, 'unwritable'] as const) notKept.set(reason);
  expect(told).toEqual([full, broken]);
});
