import { expect, test } from 'vitest';
import { askedLeave } from '../doubles/requests';
import { colleagueWorkFirstLines, ownWorkFirstLines } from './workDayLines';

test('why somebody isn’t working that day', () => {
  const day = '2026-03-05';
  const own = (fields: Partial<Parameters<typeof ownWorkFirstLines>[1]>) =>
    ownWorkFirstLines(day, {
      mine: [],
      typeName: () => 'Vacation',
      holidayOf: () => null,
      hours: undefined,
      ...fields,
    });
  const morning = { span: { startMinute: 540, endMinute: 750 } };
  const mine = [
    askedLeave({ state: 'approved' }),
    askedLeave(morning),
    askedLeave({ state: 'declined' }),
    askedLeave({ state: '' }),
  ];
  expect(own({ mine, holidayOf: () => 'King’s Day', hours: [] })).toEqual([
    'On leave: Vacation',
    'Time off asked for: Vacation · 09:00–12:30',
    'Public holiday: King’s Day',
  ]);
  expect([own({ hours: [] }), own({})]).toEqual([['You don’t work this day.'], []]);
  const at = (text: string) => new Date(`${day}T${text}`).getTime();
  const span = { userId: 'ben', fromDay: day, toDay: day };
  const out = [span, { ...span, startTs: at('13:00'), endTs: at('17:00') }, { ...span, toDay: '2026-03-04' }];
  expect(colleagueWorkFirstLines(out, 'ben', day)).toEqual(['Out', 'Out 13:00 – 17:00']);
});
