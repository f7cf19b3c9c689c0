// The reasons shown when a change of leave, hours or sick reports isn't possible.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { MAX_LEAVE_REQUEST_DAYS, MAX_SELF_DAY_MINUTES } from '../../vocabulary/limits';

const equalOrHigher = (deed: string) => `You cannot ${deed} someone with an equal or higher role.`;

export const TIME_REFUSALS = {
  noSchedule: 'You have no working schedule yet, so leave cannot be priced.',
  notInForce: (day: CalendarDay) =>
    `No working schedule was in force on ${day}, so leave cannot be priced for it.`,
  maxPendingLeave:
    'You already have the maximum number of open leave requests. Wait for one to be decided, or withdraw one.',
  leaveOverlap: (day: CalendarDay) => `You already have approved leave on ${day}.`,
  leaveOverlapHours: (day: CalendarDay) => `You already have approved leave during those hours on ${day}.`,
  leaveHours: 'Leave for part of a day must cover a single day and start before it ends.',
  nothingToTakeHours: 'You do not work during those hours, so there is no leave to take.',
  dayCoveredByLeave: (day: CalendarDay) =>
    `${day} is covered by approved leave. Someone who manages leave has to undo it first — changing the day directly would leave the balance charged for time that is now worked.`,
  dayInsideLeave: (day: CalendarDay) =>
    `${day} falls inside approved leave. Someone who manages leave has to undo that leave first — making it a working day directly would leave the leave and the calendar disagreeing.`,
  dayTooLong: (day: string) =>
    `${day} would have more than ${MAX_SELF_DAY_MINUTES / 60} hours of work. Spread the hours over more days.`,
  cancelLeaveStarted:
    'This leave has already started, so it can no longer be cancelled here. Ask someone who manages leave to undo it.',
  cancelLeaveNoSchedule:
    'You have no working schedule any more, so this leave cannot be cancelled here. Ask someone who manages leave to undo it.',
  ownDayCoveredByLeave: (day: CalendarDay) =>
    `${day} is time off. Cancel that leave first if it has not started yet, or ask someone who manages leave to change it.`,
  sickAlreadyOpen: (day: CalendarDay) =>
    `There is already an open sick report from ${day}. End that one first.`,
  sickOverlap: (day: CalendarDay) =>
    `An earlier sick report already covers ${day}. Start this one on a later day.`,
  sickTooOften:
    'Too many sick reports were made today. If this one is real, ask someone who manages leave to record it tomorrow, or contact them directly.',
  sickWithdrawFiled:
    'Someone who manages leave recorded this for you, so only they can withdraw it. You can still say you are back.',
  sickLedgerFull:
    'This cannot be recorded right now: too many leave changes are on record for this year. Ask someone who manages leave.',
  reportSickRank: equalOrHigher('record sickness for'),
  sickNoSchedule:
    'There is no working schedule yet, so there are no working days to report. Ask someone who manages schedules.',
  nothingToTake: 'You do not work on any of those days, so there is no leave to take.',
  leaveSpan: `Leave must run forwards and cover at most ${MAX_LEAVE_REQUEST_DAYS} days.`,
  setLeaveRank: equalOrHigher('set the leave of'),
  payoutRank: equalOrHigher('record a payout for'),
  undoLeaveRank: equalOrHigher('undo the leave of'),
  decideLeaveRank: equalOrHigher('decide the leave of'),
  setScheduleRank: equalOrHigher('set the schedule of'),
  contractRepriceNeedsLeave: (n: number) =>
    `This changes ${n === 1 ? 'an approved leave request' : `${n} approved leave requests`}, so it also needs someone who manages leave. Ask them to make this change.`,
  contractUnpricesLeave: (day: CalendarDay) =>
    `This leaves ${day} without a working schedule, but approved leave is charged on it. Someone who manages leave has to undo that leave first.`,
  contractImpactUnseen: 'This change re-prices approved leave. Look at what it changes before saving it.',
  contractImpactStale:
    'What this change does to approved leave has changed since you looked. Check it again before saving.',
} as const;
