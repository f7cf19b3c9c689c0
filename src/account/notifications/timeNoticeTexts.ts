// What the server's notices about leave and working hours say.
import { formatMinutes } from '../../time/hours/durations';
import type { TimeNotice, TimeNoticeContext, TimeNoticeKind } from '../../time/records';
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../vocabulary/dates/timeLabels';
import { plural } from '../../vocabulary/plural';
import { type KnownTag, myTimeTag, timeTag } from './notificationTags';

interface NoticeLines {
  readonly title: string;
  readonly body: string;
}

interface NoticeParts extends TimeNoticeContext {
  readonly notice: TimeNotice;
  readonly isLeave: boolean;
  /** "time off" or "hours change". */
  readonly what: string;
  /** The days as text; empty if the notice names none. */
  readonly span: string;
}

export function timeSpanLabel(
  fromDay: CalendarDay | undefined,
  toDay: CalendarDay | undefined,
  today: CalendarDay,
): string {
  if (!fromDay) return '';
  const from = calendarDayLabel(fromDay, today);
  return toDay && toDay !== fromDay ? `${from} – ${calendarDayLabel(toDay, today)}` : from;
}

const joined = (...parts: readonly (string | undefined)[]) => parts.filter(Boolean).join(' · ');

const requestTitle = ({ isLeave }: NoticeParts) => `${isLeave ? 'Time off' : 'Hours change'} request`;

const OUTCOMES: ReadonlyMap<string | undefined, string> = new Map([
  ['approved', 'approved'],
  ['reversed', 'undone'],
]);

const LINES: Readonly<Record<TimeNoticeKind, (parts: NoticeParts) => NoticeLines>> = {
  request: (parts) => ({
    title: requestTitle(parts),
    body: joined(parts.subjectName, parts.span),
  }),
  escalated: (parts) => ({
    title: requestTitle(parts),
    body: joined(`${parts.subjectName} — the people who usually decide are away`, parts.span),
  }),
  nudge({ notice: { ageDays = 0 }, subjectName, what, deducts, span }) {
    // Only leave from the balance counts as granted if nobody decides.
    const waiting = deducts ? 'Under Dutch law it counts as granted after 14 days' : 'Waiting for a decision';
    return {
      title: `${subjectName}’s ${what} request has waited ${plural(ageDays, 'day')}`,
      body: joined(waiting, span),
    };
  },
  step: ({ span }) => ({
    title: 'An absence follow-up is due',
    body: span ? `Due ${span} · see the calendar` : 'See the calendar',
  }),
  absence: () => ({
    title: 'Someone on your team is away',
    body: 'See who in the calendar',
  }),
  cancelled: ({ subjectName, span }) => ({
    title: `${subjectName} cancelled their time off`,
    body: joined('Approved earlier', span),
  }),
  decided: ({ notice, what, byName, span }) => ({
    title: `Your ${what} was ${OUTCOMES.get(notice.outcome) ?? 'declined'}`,
    body: joined(byName && `By ${byName}`, span),
  }),
  expiry: ({ notice: { minutes = 0 }, span }) => ({
    title: `${formatMinutes(minutes)} of your leave is due to expire`,
    body: span ? `It expires on ${span} — plan time off before then to use it` : 'Plan time off to use it',
  }),
};

/** Undefined for an unknown kind, such as that of a newer server. */
export function timeNoticeLines(
  notice: TimeNotice,
  context: TimeNoticeContext,
  today: CalendarDay,
): NoticeLines | undefined {
  if (!Object.hasOwn(LINES, notice.kind)) return undefined;
  const isLeave = notice.item.kind === 'leave';
  return LINES[notice.kind]({
    ...context,
    notice,
    isLeave,
    what: isLeave ? 'time off' : 'hours change',
    span: timeSpanLabel(notice.item.fromDay, notice.item.toDay, today),
  });
}

export const timeNoticeTag = ({ kind, communityId, item }: TimeNotice): KnownTag =>
  kind === 'expiry' ? myTimeTag(communityId, item.fromDay || item.id) : timeTag(communityId, item.id);

const ASKING: ReadonlySet<string | undefined> = new Set<TimeNoticeKind>(['request', 'escalated', 'nudge']);

/** Whether the notice is shown with Decline and Approve. */
export const noticeAsksToDecide = (kind: string | undefined): boolean => ASKING.has(kind);
