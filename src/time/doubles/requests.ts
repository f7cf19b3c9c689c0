import type { HoursRequest, LeaveRequest, PricedDay } from '../records';
import { changed, hours } from './hours';

export const pricedDay = (dayKey: string, text = '9-17', minutes = 480): PricedDay => ({
  dayKey,
  blocks: hours(text),
  minutes,
});

export const askedLeave = (fields: Partial<LeaveRequest> = {}): LeaveRequest => ({
  id: 'l1',
  userId: 'ann',
  typeId: 'holiday',
  state: 'pending',
  createdAt: Date.UTC(2026, 2, 2, 9),
  fromDay: '2026-03-05',
  toDay: '2026-03-06',
  minutes: 960,
  days: [pricedDay('2026-03-05'), pricedDay('2026-03-06')],
  ...fields,
});

export const askedHours = (fields: Partial<HoursRequest> = {}): HoursRequest => ({
  id: 'h1',
  userId: 'ann',
  state: 'pending',
  createdAt: Date.UTC(2026, 2, 2, 9),
  changes: [changed('2026-03-05', '9-17', '9-16'), changed('2026-03-06', '9-17', '9-18')],
  ...fields,
});
