// What a member's own time page shows, computed from the loaded records.
import type { Roster } from '../../gateway/community/rosters';
import type { ServerFeatures } from '../../gateway/line/features';
import type { Community } from '../../vocabulary/community/communities';
import { isCompanyCommunity } from '../../vocabulary/community/communityKinds';
import type { MyPerms } from '../../vocabulary/community/permissions';
import { type CalendarDay, earlierDay, laterDay, shiftDay } from '../../vocabulary/dates/calendar';
import { rangeContaining } from '../../vocabulary/dates/deviationRanges';
import {
  MAX_DEVIATION_RANGE_DAYS,
  MAX_LEAVE_REQUEST_DAYS,
  SCHEDULE_HORIZON_DEFAULT_DAYS,
} from '../../vocabulary/limits';
import type { TimeSubject } from '../approvals/timeAbility';
import { timeActorOf } from '../approvals/timeActor';
import { type DayBlocks, unionDayBlocks } from '../hours/dayBlocks';
import { memberHours } from '../hours/memberHours';
import { scheduleForDay, scheduleZone, workClock } from '../hours/schedules';
import type {
  HolidayCalendars,
  HoursRequest,
  LeaveBalance,
  LeaveRequest,
  LeaveSpan,
  LeaveType,
  MemberDeviationRange,
  MemberSchedule,
} from '../records';
import { describeSickBalance } from '../sickness/sickBalance';
import { approvedLeaveOf } from './approvedLeave';
import { mayHaveLapsed, type UndoneLeave } from './carriedTexts';
import { pendingLeaveMinutes } from './leaveBalance';
import {
  leaveSpanDays,
  leaveSpanPresets,
  leaveWindow,
  leaveYearOfDay,
  type PricedLeave,
  priceLeave,
} from './leaveDays';
import { describeLeaveBalance } from './leaveTexts';

/** One day of the strip that shows what leave would cost. */
export interface LeaveStripDay {
  readonly dayKey: CalendarDay;
  /** Null where no schedule is in force. */
  readonly blocks: DayBlocks | null;
  readonly changed: boolean;
  readonly leave: boolean;
  readonly leaveCover: DayBlocks;
  readonly holiday?: string;
}

interface HeldMyTime {
  readonly types?: readonly LeaveType[] | undefined;
  readonly balance?: LeaveBalance | undefined;
  /** The loaded balances by leave year. */
  readonly balances?: ReadonlyMap<string, LeaveBalance> | undefined;
  readonly mine?: readonly LeaveRequest[] | undefined;
  readonly hoursMine?: readonly HoursRequest[] | undefined;
  readonly schedules?: readonly MemberSchedule[] | undefined;
  readonly deviations?: readonly MemberDeviationRange[] | undefined;
  readonly calendars?: HolidayCalendars | undefined;
  readonly roster?: Roster | undefined;
  readonly perms?: MyPerms | undefined;
}

/** Today in the time zone of the member's schedule, wherever the phone is. */
export const todayAt = (schedules: readonly MemberSchedule[] | undefined, at: number): CalendarDay =>
  workClock(scheduleZone(schedules ?? [], at), at).today;

/** The days for which leave can be requested, and the last one whose cost can be computed. */
export function leaveRangeOf(today: CalendarDay, horizonDays = SCHEDULE_HORIZON_DEFAULT_DAYS) {
  const window = leaveWindow(today, horizonDays);
  return { window, pricingTo: earlierDay(window.latestDay, shiftDay(today, MAX_DEVIATION_RANGE_DAYS - 1)) };
}

/** The requests, reduced to their days in that leave year. */
const ofYear = (requests: readonly LeaveRequest[], year: string): LeaveRequest[] =>
  requests.map((request) => {
    const days = request.days.filter((day) => leaveYearOfDay(day.dayKey) === year);
    return { ...request, days, minutes: days.reduce((sum, day) => sum + day.minutes, 0) };
  });

interface MyTimeInput extends HeldMyTime {
  readonly community: Community;
  readonly userId: string;
  readonly features: ServerFeatures;
  /** When the page was opened; what it calls today stays that day. */
  readonly openedAt: number;
  readonly year: string;
  readonly nameOf: (userId: string) => string;
  readonly requestsFresh: boolean;
}

export function myTimeView(input: MyTimeInput) {
  const { community, userId, features, openedAt, year, nameOf, requestsFresh } = input;
  const { types, balance, mine, hoursMine, schedules, calendars, roster, perms } = input;
  const todayKey = todayAt(schedules, openedAt);
  const { window, pricingTo } = leaveRangeOf(todayKey, community.scheduleHorizonDays);
  const range = rangeContaining(input.deviations, window.earliestDay);
  const hours = memberHours(schedules ?? [], range?.deviations ?? [], calendars);
  const approved = approvedLeaveOf(mine ?? []);
  const today = scheduleForDay(schedules ?? [], todayKey);
  const thisYear = leaveYearOfDay(todayKey);
  // Days of leave are counted by the schedule of the shown year, whose working days may have another length.
  const dayOfYear = earlierDay(laterDay(todayKey, `${year}-01-01`), `${year}-12-31`);
  const scheduleOfYear = scheduleForDay(schedules ?? [], dayOfYear);
  const scheduleFrom = schedules && (schedules.map((s) => s.effectiveFrom).sort()[0] ?? null);
  const actor = timeActorOf(community, userId, perms, roster?.get(userId));
  const { maxRank, isOwner } = actor;
  const self: TimeSubject = { userId, maxRank, isOwner, scheduleFrom: scheduleFrom ?? null };
  const daysHeld = range !== undefined && range.toDay >= pricingTo;
  const pricingReady = schedules !== undefined && daysHeld && (!features.holidays || calendars !== undefined);
  const typeOf = (typeId: string) => types?.find((type) => type.id === typeId);
  const typeDeducts = (typeId: string) => typeOf(typeId)?.deductsFromBalance;
  const canPrice = (day: CalendarDay) => pricingReady && day <= pricingTo;

  return {
    communityId: community.id,
    userId,
    ownerId: community.ownerId,
    isCompany: isCompanyCommunity(community.kind),
    todayKey,
    year,
    window,
    pricingTo,

    types,
    /** The types of leave still offered. */
    liveTypes: types?.filter((type) => type.archivedAt === undefined) ?? [],
    typeName: (typeId: string): string => typeOf(typeId)?.name ?? 'Leave',
    typeDeducts,

    balance,
    balanceSentence: balance && describeLeaveBalance(balance, scheduleOfYear, year < thisYear),
    sickSentence:
      balance?.sick &&
      describeSickBalance(
        balance.sick,
        scheduleOfYear,
        year === thisYear ? 'Sick this year' : `Sick in ${year}`,
      ),
    pots: balance?.pots,
    /** Whether undoing leave may give nothing back, because its hours have lapsed since it began. */
    mayBeLost(leave: UndoneLeave): boolean {
      const ofLeave = leaveYearOfDay(leave.fromDay);
      return (
        ofLeave < leaveYearOfDay(leave.undoneOn) || mayHaveLapsed(input.balances?.get(ofLeave)?.pots, leave)
      );
    },
    carryOn: features.leaveCarry === true,
    carryPolicy: community.leaveCarry,
    pendingMinutes: pendingLeaveMinutes(ofYear(mine ?? [], year), typeDeducts),

    mine,
    requestsReady: mine !== undefined && requestsFresh,
    pendingCount: (mine ?? []).filter((request) => request.state === 'pending').length,
    approvedDays: approved.days,
    approvedCover: approved.cover,
    hoursMine,
    spansOn: features.leaveSpans === true,
    cancelOn: features.leaveCancel === true,

    schedules,
    /** When the member's first schedule begins; undefined until loaded, null for a member without one. */
    scheduleFrom,
    scheduleToday: today,
    /** The schedule in force today, or on the nearest day of the shown year. */
    scheduleOfYear,
    hoursOn: hours.effectiveFor,
    holidayOf: hours.holidayOf,
    pricingReady,
    /** The cost of leave; undefined while it can't be computed. */
    priceSpan(fromDay: CalendarDay, toDay: CalendarDay, span?: LeaveSpan): PricedLeave | undefined {
      const days = canPrice(toDay) && leaveSpanDays(fromDay, toDay, MAX_LEAVE_REQUEST_DAYS);
      return days ? priceLeave(days, hours.effectiveFor, span) : undefined;
    },
    /** Morning and afternoon of a day, counting hours that are on leave already. */
    presetsFor(day: CalendarDay) {
      const blocks = canPrice(day) ? hours.effectiveFor(day) : null;
      return blocks && leaveSpanPresets(unionDayBlocks(blocks, approved.taken.get(day) ?? []));
    },
    daysOf(fromDay: CalendarDay, toDay: CalendarDay): LeaveStripDay[] {
      const days = leaveSpanDays(fromDay, toDay, MAX_LEAVE_REQUEST_DAYS) ?? [];
      return days.map((day) => {
        const holiday = hours.holidayOf(day);
        return {
          dayKey: day,
          blocks: hours.effectiveFor(day),
          changed: hours.deviations.has(day),
          leave: approved.days.has(day),
          leaveCover: approved.cover.get(day) ?? [],
          ...(holiday === null ? {} : { holiday }),
        };
      });
    },

    actor,
    self,
    nameOf,
    managerId: roster?.get(userId)?.position?.managerId ?? null,
    ownerName: roster?.get(community.ownerId)?.displayName ?? null,
  };
}

export type MyTimeView = ReturnType<typeof myTimeView>;
