// The model of a member's own time page: it asks for all that the page shows, and reads it.
import type { Roster } from '../../gateway/community/rosters';
import type { Clock } from '../../platform/clock';
import { derived } from '../../state/live';
import { createStore } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import { isCompanyCommunity } from '../../vocabulary/community/communityKinds';
import { shiftDay } from '../../vocabulary/dates/calendar';
import { rangeContaining } from '../../vocabulary/dates/deviationRanges';
import { createAskCycle, type Needs, needsOf } from '../askCycle';
import type { HolidayCalendars, LeaveBalance } from '../records';
import { createScreenModel, type ScreenModel } from '../screenModel';
import { createSteadyRoster } from '../steadyRoster';
import type { TimeGateway } from '../timeGateway';
import type { StaleMarks } from '../timeState';
import { createWaitLimit } from '../waitLimit';
import { isLeaveYear, leaveYearOfDay } from './leaveDays';
import { leaveRangeOf, type MyTimeView, myTimeView, todayAt } from './myTimeView';

export interface MyTimeState extends MyTimeView {
  readonly loaded: boolean;
  readonly offline: boolean;
  /** The records didn't arrive in time; the page offers a retry. */
  readonly loadTimedOut: boolean;
  /** The page shows records from before the connection broke, and newer ones didn't arrive. */
  readonly staleAfterRetries: boolean;
}

export interface MyTime extends ScreenModel<MyTimeState> {
  setYear(year: string): void;
  retry(): void;
}

interface ShownYear {
  /** Null until the member chooses a year: the page opens on the current one. */
  readonly chosen: string | null;
  /** The balances loaded when the year was chosen. They may be out of date, so they are shown but requested again. */
  readonly heldBefore: ReadonlyMap<string, LeaveBalance> | undefined;
}

/** Whether records may have changed while the connection was down. */
const missedNews = (stale: StaleMarks | undefined, calendars: HolidayCalendars | undefined): boolean =>
  !!(stale?.types || stale?.balance || stale?.mine || calendars?.stale);

export function createMyTime(gateway: TimeGateway, first: Community, userId: string, clock: Clock): MyTime {
  const { id } = first;
  const openedAt = clock.now();
  const cycle = createAskCycle(gateway, id, clock, needs);
  // The answer to the last attempt still has some time to come.
  const wait = createWaitLimit(clock, () => !model.get().loaded && cycle.failed.get());
  const steady = createSteadyRoster();
  const namesIn = derived(
    (roster: Roster | undefined) => (id: string) => roster?.get(id)?.displayName ?? 'someone',
  );

  const community = () => gateway.communities.all.get(id) ?? first;
  const schedulesHeld = () => gateway.time.memberSchedules.get(id)?.get(userId);
  const balancesHeld = () => gateway.time.leaveBalances.get(id)?.get(userId);
  const balanceOf = (year: string) => (isLeaveYear(year) ? balancesHeld()?.get(year) : undefined);
  const records = () => {
    const { time } = gateway;
    return {
      types: time.leaveTypes.get(id),
      mine: time.leaveRequests.get(id)?.mine,
      hoursMine: time.scheduleRequests.get(id)?.mine,
      schedules: schedulesHeld(),
      deviations: time.scheduleDeviations.get(id)?.get(userId),
      calendars: time.holidayCalendars.get(id),
      rules: time.workingRules.get(id),
    };
  };
  /**
   * Records loaded before the page opened are requested again: the server doesn't tell members when the company changes
   * their hours, its rules or holidays, or who can decide on a request.
   */
  const heldBefore = records();
  const shown = createStore<ShownYear>({ chosen: null, heldBefore: balancesHeld() });
  const shownYear = () => shown.get().chosen ?? leaveYearOfDay(todayAt(schedulesHeld(), openedAt));

  const read = () => {
    const { time, features } = gateway;
    const year = shownYear();
    return {
      community: community(),
      features,
      year,
      ...records(),
      balance: balanceOf(year),
      balances: balancesHeld(),
      roster: steady(gateway.communities.rosters.get(id)),
      perms: gateway.communities.perms.get(id),
      stale: time.stale.get(id),
      failed: cycle.failed.get(),
      late: wait.get(),
      offline: !gateway.authed,
    };
  };

  function view(held: ReturnType<typeof read>): MyTimeState {
    const { types, balance, mine, year, calendars, stale, failed, late, offline } = held;
    const nameOf = namesIn(held.roster);
    const page = myTimeView({ ...held, userId, openedAt, nameOf, requestsFresh: !stale?.mine });
    const hasBalance = balance !== undefined || !isLeaveYear(year);
    const loaded = !page.isCompany || (!!types && hasBalance && !!mine && page.pricingReady);
    return {
      ...page,
      loaded,
      offline,
      loadTimedOut: !loaded && late,
      staleAfterRetries: missedNews(stale, calendars) && failed,
    };
  }

  function needs(): Needs {
    const { time, features, communities } = gateway;
    const roster = [!communities.rosters.has(id), 'roster', () => communities.requestRoster(id)] as const;
    const company = community();
    if (!isCompanyCommunity(company.kind)) return needsOf(roster);

    const year = shownYear();
    const stale: StaleMarks = time.stale.get(id) ?? {};
    const held = records();
    const { schedules, calendars, rules, deviations } = held;
    const isOld = (name: keyof typeof held) => !held[name] || held[name] === heldBefore[name];
    const balance = balanceOf(year);
    const isOldBalance =
      balance === undefined || balance === shown.get().heldBefore?.get(year) || !!stale.balance;
    // Schedules and changed days have no stale marks of their own: they are as old as the records that have.
    const missed = missedNews(stale, calendars);

    const today = todayAt(schedules, openedAt);
    const { window, pricingTo } = leaveRangeOf(today, company.scheduleHorizonDays);
    const yesterday = shiftDay(today, -1);
    const reaches = (from: string, to: string) => (rangeContaining(deviations, from)?.toDay ?? '') >= to;
    const askDays = (from: string, to: string) => () => time.requestScheduleDeviations(id, userId, from, to);
    const { earliestDay } = window;
    const areOldDays = isOld('deviations') || missed;

    return needsOf(
      [isOld('types') || !!stale.types, 'types', () => time.requestLeaveTypes(id)],
      [
        !!features.holidays && (isOld('calendars') || !!calendars?.stale),
        'holidays',
        () => time.requestHolidayCalendars(id),
      ],
      [
        !!features.flexHours && (isOld('rules') || !!rules?.stale),
        'rules',
        () => time.requestWorkingRules(id),
      ],
      [
        isLeaveYear(year) && isOldBalance,
        `balance ${year}`,
        () => time.requestLeaveBalance(id, userId, year),
      ],
      [isOld('mine') || !!stale.mine, 'leave', () => time.requestLeaveRequests(id, 'mine')],
      [isOld('hoursMine') || !!stale.hoursMine, 'hours', () => time.requestScheduleRequests(id, 'mine')],
      [isOld('schedules') || missed, 'schedules', () => time.requestMemberSchedules(id, userId)],
      [
        areOldDays || !reaches(earliestDay, yesterday),
        `days from ${earliestDay}`,
        askDays(earliestDay, yesterday),
      ],
      [areOldDays || !reaches(today, pricingTo), `days to ${pricingTo}`, askDays(today, pricingTo)],
      roster,
    );
  }

  const model = createScreenModel({
    sources: [gateway, shown],
    whileOpen: [cycle, wait],
    read,
    view,
  });

  return {
    ...model,
    setYear(year) {
      if (year !== shownYear()) shown.set({ chosen: year, heldBefore: balancesHeld() });
    },
    retry: cycle.retry,
  };
}
