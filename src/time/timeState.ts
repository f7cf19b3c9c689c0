// The loaded records of each company's working time, as the server sent them.

import type { Frame } from '../gateway/contracts';
import type { ReadBy } from '../gateway/readers';
import type { Handlers } from '../gateway/synchroniser';
import type { Clock } from '../platform/clock';
import { createStore, patch } from '../state/store';
import { compareDays, DAY_MS, type DaySpan } from '../vocabulary/dates/calendar';
import { foldRecentCorrections, mergeDeviationRanges } from '../vocabulary/dates/deviationRanges';
import { given } from '../vocabulary/given';
import { MAX_RECENT_CORRECTIONS_LISTED, RECENT_CORRECTIONS_DAYS } from '../vocabulary/limits';
import { pruneWhere, withKey, withoutKey } from '../vocabulary/maps';
import type { timeFrames } from './frames';
import { spansMeet } from './leave/absences';
import { mergeDayRanges } from './places/heldDays';
import type {
  HolidayCalendars,
  HoursRequest,
  LeaveBalance,
  LeavePayroll,
  LeaveRequest,
  LeaveSetupRow,
  LeaveType,
  MemberDeviationRange,
  MemberSchedule,
  ScheduleCorrection,
  SickReport,
  TeamAbsence,
  TeamAbsences,
  WorkingRulesAnswer,
} from './records';

/** The answers that are marked stale when the connection breaks. */
export const STALE_MARKS = [
  'types',
  'balance',
  'mine',
  'pending',
  'setup',
  'approved',
  'hoursMine',
  'hoursPending',
  'sickMine',
  'sickOpen',
] as const;
type StaleMark = (typeof STALE_MARKS)[number];
export type StaleMarks = { readonly [M in StaleMark]?: true };

const PENDING_READS = { pending: true, hoursPending: true } as const;

type PerCommunity<T> = ReadonlyMap<string, T>;
type PerMember<T> = ReadonlyMap<string, T>;
type PerYear<T> = ReadonlyMap<string, T>;
type Lists<Scope extends string, T> = { readonly [S in Scope]?: readonly T[] };

/** A field has an entry for a community only after the first frame about it. */
interface TimeState {
  readonly memberSchedules: PerCommunity<PerMember<readonly MemberSchedule[]>>;
  readonly scheduleDeviations: PerCommunity<PerMember<readonly MemberDeviationRange[]>>;
  readonly scheduleRequests: PerCommunity<Lists<'mine' | 'pending', HoursRequest>>;
  readonly leaveTypes: PerCommunity<readonly LeaveType[]>;
  readonly leaveBalances: PerCommunity<PerMember<PerYear<LeaveBalance>>>;
  readonly leaveRequests: PerCommunity<Lists<'mine' | 'pending', LeaveRequest>>;
  readonly teamAbsences: PerCommunity<TeamAbsences>;
  readonly sickReports: PerCommunity<Lists<'mine' | 'open', SickReport>>;
  readonly holidayCalendars: PerCommunity<HolidayCalendars>;
  readonly workingRules: PerCommunity<WorkingRulesAnswer>;
  /** The answers that have to be requested again, as they may be out of date. */
  readonly stale: PerCommunity<StaleMarks>;

  // What only managers see (`management.ts`). No screen uses the fields from here on.
  readonly scheduleImpact: PerCommunity<PerMember<Frame>>;
  readonly scheduleCorrections: PerCommunity<PerMember<readonly ScheduleCorrection[]>>;
  readonly leaveSetupLists: PerCommunity<PerYear<readonly LeaveSetupRow[]>>;
  readonly leaveMemberApproved: PerCommunity<PerMember<readonly LeaveRequest[]>>;
  readonly leavePayrolls: PerCommunity<LeavePayroll>;
  readonly sickHistory: PerCommunity<PerMember<readonly SickReport[]>>;
  readonly sickDefaults: PerCommunity<PerYear<unknown>>;
  /** The nonces of the latest confirmed writes, oldest first. */
  readonly holidayApplied: PerCommunity<readonly string[]>;
  readonly workingRulesApplied: PerCommunity<readonly string[]>;
  readonly holidayTemplate: PerCommunity<Frame>;
  readonly holidayImpact: PerCommunity<Frame>;
}

type Field = keyof TimeState;
type Entry<F extends Field> = TimeState[F] extends PerCommunity<infer T> ? T : never;

const none: ReadonlyMap<string, never> = new Map<string, never>();

const EMPTY: TimeState = {
  memberSchedules: none,
  scheduleDeviations: none,
  scheduleRequests: none,
  leaveTypes: none,
  leaveBalances: none,
  leaveRequests: none,
  teamAbsences: none,
  sickReports: none,
  holidayCalendars: none,
  workingRules: none,
  stale: none,
  scheduleImpact: none,
  scheduleCorrections: none,
  leaveSetupLists: none,
  leaveMemberApproved: none,
  leavePayrolls: none,
  sickHistory: none,
  sickDefaults: none,
  holidayApplied: none,
  workingRulesApplied: none,
  holidayTemplate: none,
  holidayImpact: none,
};
const FIELDS = Object.keys(EMPTY) as Field[];

type TimeFrame = Readonly<Record<string, unknown>> & { readonly communityId: string };

interface Read {
  readonly field: Field;
  /** The part of the frame that is kept. */
  readonly value: (frame: TimeFrame, now: number) => unknown;
  /** The frame's field by which `value` is filed within the community's entry. */
  readonly by?: 'userId' | 'leaveYear';
  /** The lists that the frame's `scope` chooses from, each with its stale mark; any other scope means the first. */
  readonly scopes?: readonly (readonly [scope: string, mark: StaleMark])[];
  /** The stale mark that this answer removes. */
  readonly mark?: StaleMark;
  /** The field that records the nonce of a confirmed write. */
  readonly applied?: 'holidayApplied' | 'workingRulesApplied';
}

const whole = (frame: TimeFrame) => frame;

const READS: Readonly<Record<string, Read>> = {
  'member-schedules': { field: 'memberSchedules', by: 'userId', value: (f) => f.schedules },
  'schedule-requests': {
    field: 'scheduleRequests',
    value: (f) => f.requests,
    scopes: [
      ['mine', 'hoursMine'],
      ['pending', 'hoursPending'],
    ],
  },
  'leave-types': { field: 'leaveTypes', value: (f) => f.types, mark: 'types' },
  'leave-requests': {
    field: 'leaveRequests',
    value: (f) => f.requests,
    scopes: [
      ['mine', 'mine'],
      ['pending', 'pending'],
    ],
  },
  'sick-reports': {
    field: 'sickReports',
    value: (f) => f.reports,
    scopes: [
      ['mine', 'sickMine'],
      ['open', 'sickOpen'],
    ],
  },
  'holiday-calendars': { field: 'holidayCalendars', value: whole, applied: 'holidayApplied' },
  'working-rules': { field: 'workingRules', value: whole, applied: 'workingRulesApplied' },
  'member-schedule-impact': { field: 'scheduleImpact', by: 'userId', value: whole },
  'schedule-corrections': { field: 'scheduleCorrections', by: 'userId', value: (f) => f.corrections },
  'leave-setup-list': { field: 'leaveSetupLists', by: 'leaveYear', value: (f) => f.members, mark: 'setup' },
  'leave-member-approved': {
    field: 'leaveMemberApproved',
    by: 'userId',
    value: (f) => f.requests,
    mark: 'approved',
  },
  'leave-payroll': { field: 'leavePayrolls', value: (f, now) => ({ ...f, receivedAt: now }) },
  'sick-member-reports': { field: 'sickHistory', by: 'userId', value: (f) => f.reports },
  'holiday-template-preview': { field: 'holidayTemplate', value: whole },
  'holiday-impact': { field: 'holidayImpact', value: whole },
};

/** More than a person has writes in progress at once. */
const MAX_APPLIED = 16;

export function createTimeState(clock: Pick<Clock, 'now'>) {
  const store = createStore<TimeState>(EMPTY);
  const state = store.get;
  /** The communities whose answers become stale when the connection breaks. */
  const answered = new Set<string>();

  /** Replaces a community's entry in a field by what `change` returns; undefined removes it. */
  function update<F extends Field>(
    field: F,
    communityId: string,
    change: (entry: Entry<F> | undefined) => Entry<F> | undefined,
  ): void {
    const all = state()[field] as PerCommunity<Entry<F>>;
    const next = change(all.get(communityId));
    const changed = next === undefined ? withoutKey(all, communityId) : withKey(all, communityId, next);
    patch(store, { [field]: changed } as Partial<TimeState>);
  }

  /** Changes a community's entry only if there is one. */
  function revise<F extends Field>(
    field: F,
    communityId: string,
    change: (entry: Entry<F>) => Entry<F>,
  ): void {
    update(field, communityId, (entry) => (entry === undefined ? undefined : change(entry)));
  }

  function retire(communityId: string, mark: StaleMark): void {
    update('stale', communityId, (marks) => {
      if (!marks?.[mark]) return marks;
      const { [mark]: _, ...left } = marks;
      return Object.keys(left).length > 0 ? left : undefined;
    });
  }

  /** Has the absences requested again, and keeps them until the answer. */
  const doubtAbsences = (communityId: string) =>
    revise('teamAbsences', communityId, (held) => ({ ...held, fresh: [] }));

  function take({ field, by, value, scopes, mark, applied }: Read, frame: TimeFrame): void {
    const { communityId } = frame;
    const scope = scopes && (scopes.find(([name]) => name === frame.scope) ?? scopes[0]);
    const taken = value(frame, clock.now());
    const before = (state()[field].get(communityId) as Lists<'mine', unknown> | undefined)?.mine;
    // Not every server sends the new balance, and the hours of the days, with a decision.
    if (scope?.[0] === 'mine' && before && JSON.stringify(before) !== JSON.stringify(taken)) {
      update('stale', communityId, (marks) => ({ ...marks, balance: true as const }));
    }
    update(field, communityId, (held) => {
      if (by) return withKey((held ?? none) as PerMember<unknown>, frame[by] as string, taken) as typeof held;
      return (scope ? { ...held, [scope[0]]: taken } : taken) as typeof held;
    });
    const nonce = frame.appliedNonce as string | undefined;
    if (applied && nonce) {
      update(applied, communityId, (held = []) => [...held, nonce].slice(-MAX_APPLIED));
    }
    const retired = scope?.[1] ?? mark;
    if (!retired) return;
    answered.add(communityId);
    retire(communityId, retired);
  }

  const handlers: Handlers<typeof timeFrames> = {
    ...Object.fromEntries(
      Object.entries(READS).map(([type, rule]) => [type, (frame: TimeFrame) => take(rule, frame)]),
    ),
    'leave-setup-list'(frame) {
      take(READS['leave-setup-list']!, frame);
      const { communityId, leaveYear, sickDefault } = frame;
      if (sickDefault === undefined) return;
      update('sickDefaults', communityId, (years = none) => withKey(years, leaveYear, sickDefault));
    },
    'leave-balance'(frame) {
      const { communityId, userId, leaveYear } = frame;
      retire(communityId, 'balance');
      revise('leaveSetupLists', communityId, (years) => {
        const rows = years.get(leaveYear);
        if (!rows?.some((row) => row.userId === userId)) return years;
        const next = rows.map((row) => (row.userId === userId ? withBalance(row, frame) : row));
        return withKey(years, leaveYear, next);
      });
      const { entitlementMinutes, usedMinutes, remainingMinutes, entries, pots, payouts, sick } = frame;
      const balance = given({
        entitlementMinutes,
        usedMinutes,
        remainingMinutes,
        entries,
        pots,
        payouts,
        sick,
      }) as LeaveBalance;
      update('leaveBalances', communityId, (members = none) =>
        withKey(members, userId, withKey(members.get(userId) ?? none, leaveYear, balance)),
      );
    },
    'schedule-deviations'(frame) {
      const { communityId, userId, fromDay, toDay, deviations, corrections } = frame;
      update('scheduleDeviations', communityId, (members = none) =>
        withKey(
          members,
          userId,
          mergeDeviationRanges(members.get(userId), { fromDay, toDay, deviations, corrections }),
        ),
      );
      const since = clock.now() - RECENT_CORRECTIONS_DAYS * DAY_MS;
      revise('scheduleCorrections', communityId, (members) => {
        const recent = foldRecentCorrections(
          members.get(userId),
          corrections,
          MAX_RECENT_CORRECTIONS_LISTED,
          since,
        );
        return recent ? withKey(members, userId, recent) : members;
      });
    },
    'team-absences': (frame) =>
      update('teamAbsences', frame.communityId, (held = NO_ABSENCES) => withAbsences(held, frame)),
    'team-absence-update': (frame) =>
      revise('teamAbsences', frame.communityId, (held) => withAbsence(held, frame)),
  };

  return {
    store,
    handlers,
    doubtAbsences,

    /** To be called for each new connection: records loaded before may have changed. */
    markStale() {
      const marks = Object.fromEntries(STALE_MARKS.map((name) => [name, true as const]));
      for (const communityId of answered) update('stale', communityId, () => marks);
      for (const field of ['holidayCalendars', 'workingRules'] as const) {
        for (const communityId of state()[field].keys()) {
          revise(field, communityId, (held) => (held.stale ? held : { ...held, stale: true }));
        }
      }
      for (const communityId of state().teamAbsences.keys()) doubtAbsences(communityId);
    },

    /**
     * To be called when roles or members change: other requests may now wait for this member, and their own may no
     * longer wait for the changed members whom they name.
     */
    doubtPending(communityId: string, changedIds: readonly string[] = []) {
      if (!answered.has(communityId)) return;
      const waits = (lists: Lists<'mine', HoursRequest | LeaveRequest> | undefined) =>
        lists?.mine?.some(({ deciderIds }) => deciderIds?.some((id) => changedIds.includes(id)));
      const doubtful: StaleMarks = {
        ...PENDING_READS,
        ...(waits(state().leaveRequests.get(communityId)) && { mine: true }),
        ...(waits(state().scheduleRequests.get(communityId)) && { hoursMine: true }),
      };
      update('stale', communityId, (marks) =>
        Object.keys(doubtful).every((name) => marks?.[name as StaleMark]) ? marks : { ...marks, ...doubtful },
      );
    },

    keep(isKept: (communityId: string) => boolean) {
      const kept = FIELDS.map((field) => [
        field,
        pruneWhere(state()[field] as PerCommunity<unknown>, (_entry, id) => !isKept(id)),
      ]);
      patch(store, Object.fromEntries(kept));
      for (const id of answered) if (!isKept(id)) answered.delete(id);
    },

    /** Removes the records of members who left; the viewer's own lists stay. */
    removeMembers(communityId: string, userIds: readonly string[]) {
      const gone = new Set(userIds);
      if (gone.size === 0) return;
      for (const field of OF_MEMBERS) {
        revise(field, communityId, (members) => withoutMembers<unknown>(members, gone) as typeof members);
      }
      for (const field of ['scheduleRequests', 'leaveRequests'] as const) {
        revise(field, communityId, (lists) => {
          const pending = others<HoursRequest | LeaveRequest>(lists.pending, gone);
          return pending === lists.pending ? lists : ({ ...lists, pending } as typeof lists);
        });
      }
      revise('sickReports', communityId, (lists) => {
        const open = others(lists.open, gone);
        return open === lists.open ? lists : { ...lists, open };
      });
      revise('leavePayrolls', communityId, (payroll) => {
        const rows = others(payroll.rows, gone);
        return rows === payroll.rows ? payroll : { ...payroll, rows };
      });
      revise('leaveSetupLists', communityId, (years) =>
        [...years].reduce<typeof years>(
          (next, [year, rows]) => withKey(next, year, others(rows, gone)),
          years,
        ),
      );
      revise('teamAbsences', communityId, (held) => {
        const byUser = withoutMembers(held.byUser, gone);
        return byUser === held.byUser ? held : { ...held, byUser };
      });
    },

    reset() {
      store.reset();
      answered.clear();
    },
  };
}

const OF_MEMBERS = [
  'memberSchedules',
  'scheduleImpact',
  'scheduleCorrections',
  'scheduleDeviations',
  'leaveBalances',
  'leaveMemberApproved',
  'sickHistory',
] as const;

const withoutMembers = <T>(members: PerMember<T>, gone: ReadonlySet<string>): PerMember<T> =>
  pruneWhere(members, (_entry, userId) => gone.has(userId));

function others<T extends { readonly userId: string }>(
  list: readonly T[],
  gone: ReadonlySet<string>,
): readonly T[];
function others<T extends { readonly userId: string }>(
  list: readonly T[] | undefined,
  gone: ReadonlySet<string>,
): readonly T[] | undefined;
function others<T extends { readonly userId: string }>(
  list: readonly T[] | undefined,
  gone: ReadonlySet<string>,
) {
  return list?.some((item) => gone.has(item.userId)) ? list.filter((item) => !gone.has(item.userId)) : list;
}

const NO_ABSENCES: TeamAbsences = { days: [], fresh: [], byUser: none };

const inOrder = (spans: readonly TeamAbsence[]) =>
  [...spans].sort((a, b) => compareDays(a.fromDay, b.fromDay));

/** One answer covers only so many days: it replaces what was held of these, and leaves the others as they were. */
function withAbsences(
  held: TeamAbsences,
  { fromDay, toDay, members }: ReadBy<(typeof timeFrames)['team-absences']>,
): TeamAbsences {
  const answered = { fromDay, toDay };
  const isOfOtherDays = (span: TeamAbsence) => !spansMeet(span, answered);
  const byUser = new Map(
    [...held.byUser].map(([userId, spans]) => [userId, spans.filter(isOfOtherDays)] as const),
  );
  for (const { userId, spans } of members) {
    byUser.set(userId, inOrder([...(byUser.get(userId) ?? []), ...spans]));
  }
  return {
    days: mergeDayRanges([...held.days, answered]),
    fresh: mergeDayRanges([...held.fresh, answered]),
    byUser: pruneWhere(byUser, (spans) => spans.length === 0),
  };
}

/** Within the days of the update, its absences replace those held before. */
function withAbsence(
  held: TeamAbsences,
  update: ReadBy<(typeof timeFrames)['team-absence-update']>,
): TeamAbsences {
  const { userId } = update;
  const isHeld = (span: DaySpan) => held.days.some((days) => spansMeet(span, days));
  if (!isHeld(update)) return held;
  const spans = inOrder([
    ...(held.byUser.get(userId) ?? []).filter((span) => !spansMeet(span, update)),
    ...update.spans.filter(isHeld),
  ]);
  const byUser = spans.length ? withKey(held.byUser, userId, spans) : withoutKey(held.byUser, userId);
  return byUser === held.byUser ? held : { ...held, byUser };
}

/** A member's row of the set-up list, brought up to date by a newer balance of the same year. */
function withBalance(row: LeaveSetupRow, balance: LeaveBalance): LeaveSetupRow {
  const { carriedMinutes, carriedAtRiskMinutes, carriedExpiresOn, ...rest } = row;
  const { entitlementMinutes, usedMinutes, pots, sick } = balance;
  return given({
    ...rest,
    entitlementMinutes,
    usedMinutes,
    statutoryMinutes: pots ? pots.year.statutoryMinutes : row.statutoryMinutes,
    sick,
    ...(pots?.carried === undefined
      ? { carriedMinutes, ...atRisk(carriedAtRiskMinutes, carriedExpiresOn) }
      : pots.carried && {
          carriedMinutes: pots.carried.remainingMinutes,
          ...atRisk(pots.carried.atRiskMinutes, pots.carried.expiresOn),
        }),
  }) as LeaveSetupRow;
}

const atRisk = (minutes: number | undefined, expiresOn: string | null | undefined) =>
  minutes && minutes > 0 && expiresOn ? { carriedAtRiskMinutes: minutes, carriedExpiresOn: expiresOn } : {};
