// Texts about a member's own leave.
import { compareText, withinLine } from '../../platform/locale';
import { type CalendarDay, DAY_MS, dayKey, isCalendarDay } from '../../vocabulary/dates/calendar';
import { calendarDayLabel, shortDate } from '../../vocabulary/dates/timeLabels';
import { plural } from '../../vocabulary/plural';
import { parseRequestState, type RequestState } from '../approvals/requestStates';
import { formatMinutes } from '../hours/durations';
import type { LeaveBalance, LeaveRequest } from '../records';
import type { UndoneLeave } from './carriedTexts';
import { approxLeaveDays, formatApproxDays, type WorkingWeek } from './leaveBalance';
import { formatLeaveSpan } from './leaveDays';

/** Days after which leave from the balance counts as granted when nobody has decided. */
export const LEAVE_DECISION_DAYS = 14;
export const LEAVE_DECISION_MS = LEAVE_DECISION_DAYS * DAY_MS;

/** One piece of a sentence; names are drawn emphasised. */
export interface SentencePart {
  readonly text: string;
  readonly name?: boolean;
}

export const said = (text: string): SentencePart => ({ text });
export const named = (text: string): SentencePart => ({ text, name: true });

export interface RequestTextContext {
  readonly viewerId: string;
  readonly ownerId: string;
  readonly managerId: string | null;
  readonly nameOf: (userId: string) => string;
  readonly now: number;
  /** Whether the leave comes from the balance; undefined counts as yes. */
  readonly deducts?: boolean | undefined;
  /** Whether the hours of leave may have lapsed when it was undone. */
  readonly mayBeLost?: (leave: UndoneLeave) => boolean;
}

export type RequestTone = 'unknown' | 'pending' | 'overdue' | 'approved' | 'declined' | 'muted';

/** Whole periods of 24 hours: the deadline for a decision runs by these. */
export const requestAgeDays = (createdAt: number, now: number): number =>
  Math.max(0, Math.floor((now - createdAt) / DAY_MS));

export const askedPhrase = (days: number): string =>
  days === 0 ? 'asked today' : `asked ${plural(days, 'day')} ago`;

const OWNER = named('the owner');

/** "A, B or 2 others": the first two by name, then how many more. */
function listed(names: readonly string[], owner: boolean, ownerAmongOthers: boolean): SentencePart[] {
  const [first, second] = names;
  const more = names.length - 2;
  const parts: SentencePart[] = [];
  if (first !== undefined) parts.push(named(first));
  if (second !== undefined) parts.push(said(more > 0 || owner ? ', ' : ' or '), named(second));
  if (more > 0) parts.push(said(` or ${plural(more + (owner && ownerAmongOthers ? 1 : 0), 'other')}`));
  if (owner && !(more > 0 && ownerAmongOthers)) {
    if (parts.length > 0) parts.push(said(' or '));
    parts.push(OWNER);
  }
  return parts;
}

function awayParts(names: readonly string[]): SentencePart[] {
  const [first = '', second] = names;
  return [
    named(first),
    ...(second === undefined ? [] : [said(' and '), named(second)]),
    ...(names.length > 2 ? [said(` and ${names.length - 2} more`)] : []),
    said(names.length === 1 ? ' is away — ' : ' are away — '),
  ];
}

/** Who can decide a request, the viewer's manager first. */
export function deciderParts(
  deciderIds: readonly string[],
  context: Pick<RequestTextContext, 'viewerId' | 'ownerId' | 'managerId' | 'nameOf'>,
  verb = 'approve your leave',
  awayIds: readonly string[] = [],
): SentencePart[] {
  const { viewerId, ownerId, managerId, nameOf } = context;
  const others = (ids: readonly string[]) => ids.filter((id) => id !== ownerId && id !== viewerId);
  const byName = (a: string, b: string) => compareText(nameOf(a), nameOf(b));
  const managerFirst = (a: string, b: string) =>
    Number(b === managerId) - Number(a === managerId) || byName(a, b);
  const namesOf = (ids: readonly string[]) => others(ids).sort(managerFirst).map(nameOf);

  const away = others(deciderIds.filter((id) => awayIds.includes(id)));
  const present = deciderIds.filter((id) => !awayIds.includes(id));
  const ownerPresent = present.includes(ownerId);
  if (away.length > 0 && (ownerPresent || others(present).length > 0)) {
    return [
      ...awayParts(away.sort(byName).map(nameOf)),
      ...listed(namesOf(present), ownerPresent, false),
      said(' can decide'),
    ];
  }
  const owner = deciderIds.includes(ownerId);
  const names = namesOf(deciderIds);
  if (names.length > 0) return [said('Waiting for '), ...listed(names, owner, true)];
  return owner
    ? [said('Waiting for '), OWNER, said(` — nobody else here can ${verb}`)]
    : [said('Nobody can decide this right now — ask the owner')];
}

const onDate = (ts: number | undefined) => said(ts === undefined ? '' : ` on ${shortDate(ts)}`);
/** The decider's note keeps its own text direction. */
export const noteOf = ({ decisionNote }: Pick<LeaveRequest, 'decisionNote'>): readonly SentencePart[] =>
  decisionNote ? [said(` — “${withinLine(decisionNote)}”`)] : [];

type LeaveCost = Pick<LeaveRequest, 'minutes' | 'sickRefunded'>;

const sickMinutes = ({ sickRefunded = [] }: LeaveCost) =>
  sickRefunded.reduce((sum, { minutes }) => sum + minutes, 0);

/** What undoing the leave gives back; the hours of sick days were given back before. */
export const minutesToReturn = (leave: LeaveCost): number => Math.max(0, leave.minutes - sickMinutes(leave));

function sickWords(request: LeaveRequest, deducts: boolean): string {
  const { sickRefunded = [] } = request;
  const [first, last] = [sickRefunded[0], sickRefunded.at(-1)];
  if (!first || !last) return '';
  const days = [...new Set([first.dayKey, last.dayKey])].map((day) => calendarDayLabel(day)).join(' – ');
  const returned = sickMinutes(request);
  return ` · sick ${days} while on leave${deducts && returned > 0 ? ` · ${formatMinutes(returned)} returned` : ''}`;
}

type Words = { readonly tone: RequestTone; readonly parts: SentencePart[] };

/** The state of a leave request, worded for the member who asked. */
export function describeLeaveRequest(request: LeaveRequest, context: RequestTextContext): Words {
  const state = parseRequestState(request.state);
  if (state !== request.state) {
    const text = 'This request is in a state this version of Rozerivu can’t read yet.';
    return { tone: 'unknown', parts: [said(text)] };
  }
  return DESCRIBED[state](request, context, context.deducts !== false);
}

const DESCRIBED: Record<
  RequestState,
  (request: LeaveRequest, context: RequestTextContext, deducts: boolean) => Words
> = {
  pending(request, context, deducts) {
    const { createdAt, deciderIds, awayDeciderIds } = request;
    const age = requestAgeDays(createdAt, context.now);
    const overdue = deducts && age >= LEAVE_DECISION_DAYS;
    const clock = overdue
      ? ` · ${LEAVE_DECISION_DAYS} days without an answer — under Dutch law it now counts as granted`
      : ` · counts as granted on ${shortDate(createdAt + LEAVE_DECISION_MS)} if nobody answers`;
    return {
      tone: overdue ? 'overdue' : 'pending',
      parts: [
        ...(deciderIds
          ? deciderParts(deciderIds, context, undefined, awayDeciderIds)
          : [said('Waiting for a decision')]),
        said(` · ${askedPhrase(age)}${deducts ? clock : ''}`),
      ],
    };
  },
  approved(request, context, deducts) {
    const { decidedAt, minutes, repricedAt } = request;
    const cost = formatMinutes(minutes);
    return {
      tone: 'approved',
      parts: [
        said('Approved'),
        ...byOther(request, context),
        onDate(decidedAt),
        ...noteOf(request),
        said(deducts ? ` · ${cost} taken from your balance` : ` · ${cost}, not taken from your balance`),
        ...(repricedAt === undefined
          ? []
          : [said(` · re-priced on ${shortDate(repricedAt)} after a contract change`)]),
        ...[sickWords(request, deducts)].filter(Boolean).map(said),
      ],
    };
  },
  declined(request, { nameOf }) {
    const { decidedBy, decidedAt } = request;
    return {
      tone: 'declined',
      parts: [said('Declined'), ...by(decidedBy, nameOf), onDate(decidedAt), ...noteOf(request)],
    };
  },
  cancelled(request, context, deducts) {
    const { cancelledAt, cancelledBy, decidedBy, decidedAt } = request;
    if (cancelledAt !== undefined) {
      const decider = byOther(request, context);
      return {
        tone: 'muted',
        parts: [
          said('You cancelled this'),
          onDate(cancelledAt),
          ...(decider.length > 0 ? [said(' · approved'), ...decider] : []),
          ...returned(request, deducts),
        ],
      };
    }
    const who = cancelledBy ?? decidedBy;
    const own = !who || who === context.viewerId;
    return { tone: 'muted', parts: [said(own ? 'You withdrew this' : 'Withdrawn'), onDate(decidedAt)] };
  },
  reversed(request, { viewerId, nameOf, mayBeLost }, deducts) {
    const { fromDay, decidedAt } = request;
    const who = request.cancelledBy ?? request.decidedBy;
    const isLost = decidedAt !== undefined && mayBeLost?.({ fromDay, undoneOn: dayKey(decidedAt) });
    return {
      tone: 'muted',
      parts: [
        ...(who === viewerId ? [said('You undid this')] : [said('Undone'), ...by(who, nameOf)]),
        onDate(decidedAt),
        ...noteOf(request),
        ...returned(request, deducts && !isLost),
      ],
    };
  },
};

const by = (userId: string | undefined, nameOf: (id: string) => string): SentencePart[] =>
  userId ? [said(' by '), named(nameOf(userId))] : [];

const byOther = ({ decidedBy }: LeaveRequest, { viewerId, nameOf }: RequestTextContext) =>
  by(decidedBy === viewerId ? undefined : decidedBy, nameOf);

const returned = (request: LeaveRequest, deducts: boolean) => {
  const minutes = minutesToReturn(request);
  return deducts && minutes > 0 ? [said(` · ${formatMinutes(minutes)} returned`)] : [];
};

/** The days of a request; empty for one whose days can't be read. */
export function leaveRequestWhen(
  { fromDay, toDay, span }: Pick<LeaveRequest, 'fromDay' | 'toDay' | 'span'>,
  today: CalendarDay,
): string {
  if (!isCalendarDay(fromDay) || !isCalendarDay(toDay)) return '';
  const first = calendarDayLabel(fromDay, today);
  if (toDay !== fromDay) return `${first} – ${calendarDayLabel(toDay, today)}`;
  return span ? `${first} · ${formatLeaveSpan(span)}` : first;
}

interface BalanceWords {
  readonly state: 'unset' | 'over' | 'ok';
  readonly headline: string;
  readonly short: string;
  /** The same amount in days if `headline` has hours, and the other way round. */
  readonly secondary?: string;
}

/** The remaining leave, in days if the schedule counts in days. `isOver`: a past year, told in the past tense. */
export function describeLeaveBalance(
  { remainingMinutes }: Pick<LeaveBalance, 'remainingMinutes'>,
  schedule: WorkingWeek | null | undefined,
  isOver = false,
): BalanceWords {
  if (remainingMinutes === null)
    return { state: 'unset', headline: 'Your leave has not been set up yet', short: 'Leave not set up' };
  const hours = formatMinutes(remainingMinutes);
  const count = approxLeaveDays(Math.abs(remainingMinutes), schedule);
  const days = count === null ? undefined : formatApproxDays(count);
  const [main, secondary] = schedule?.mode === 'fullDays' && days ? [days, hours] : [hours, days];
  const over = remainingMinutes < 0;
  const [are, have] = isOver ? ['were', 'had'] : ['are', 'have'];
  return {
    state: over ? 'over' : 'ok',
    headline: over ? `You ${are} ${main} over` : `You ${have} ${main} left`,
    short: over ? `${main} over` : `${main} left`,
    ...(secondary ? { secondary } : {}),
  };
}
