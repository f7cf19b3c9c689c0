// Turns the fields of the "Where I work" form into a write, and checks whether it can be saved.
import { type CalendarDay, daysBetween, shiftDay, weekdayOfDay } from '../../vocabulary/dates/calendar';
import { workPatternParts } from './usualWeek';
import {
  applyWorkLocationToDay,
  overlayWorkDay,
  sameWorkDay,
  WORK_LOCATION_PARTS,
  type WorkDay,
  type WorkLocation,
  type WorkLocationPart,
  type WorkLocationSpan,
  workPatternDay,
  workWeekOf,
} from './workDays';
import { type WorkLimit, workLimitIssues } from './workLimit';
import { type WorkLocationWrite, workLocationRefusal } from './workPlaces';
import type { WorkDays } from './workRead';

export const WORK_FORM_OFFLINE = 'You are offline — Save works again once you are back online.';
export const WORK_FORM_UNCHANGED = 'Nothing to change — this is already what these days say.';
export const WORK_FORM_NOTHING_TO_CLEAR = 'There is nothing to clear here.';
export const WORK_FORM_CLEAR_HELD = 'Clear is held back: ';
export const WORK_FORM_REPLACES_HALVES =
  'Several days are whole days: this replaces the morning and afternoon marks on them.';
export const WORK_FORM_SAVED = 'Saved.';

interface PlaceFields {
  readonly kind: WorkLocation['kind'];
  /** Empty for any office. */
  readonly officeId: string;
  readonly place: string;
  readonly zone: string;
}

export interface WorkDraft extends PlaceFields {
  readonly fromDay: CalendarDay;
  readonly toDay: CalendarDay;
  /** Ignored for more than one day. */
  readonly part: WorkLocationPart;
}

/** One line of the shown day. */
export interface WorkDayMark {
  readonly part: WorkLocationPart;
  readonly loc: WorkLocation;
  /** The member's own mark behind this line; null if it comes from the usual week. */
  readonly span: WorkLocationSpan | null;
  /** The days after that mark aren't loaded, so its end isn't known. */
  readonly mayGoOn: boolean;
  /** The line comes from the usual week. */
  readonly usual: boolean;
}
type Marks = readonly WorkDayMark[];

const workSpanOn = (
  spans: readonly WorkLocationSpan[],
  day: CalendarDay,
  part: WorkLocationPart,
): WorkLocationSpan | null =>
  spans.find((span) => span.part === part && span.fromDay <= day && span.toDay >= day) ?? null;

export function workDayMarks(
  read: Pick<WorkDays, 'byUser' | 'covers' | 'dayOf' | 'ownDayOf'>,
  userId: string,
  day: CalendarDay,
): WorkDayMark[] {
  const shown = read.dayOf(userId, day);
  const usualParts = workPatternParts(read.ownDayOf(userId, day), shown);
  return WORK_LOCATION_PARTS.flatMap((part) => {
    const loc = shown[part];
    const usual = usualParts[part];
    const span = usual ? null : workSpanOn(read.byUser.get(userId) ?? [], day, part);
    const next = span && shiftDay(span.toDay, 1);
    return loc ? [{ part, loc, span, mayGoOn: next !== null && !read.covers(next, next), usual }] : [];
  });
}

export const workPlaceFields = (location: WorkLocation | null): PlaceFields => ({
  kind: location?.kind ?? 'home',
  officeId: (location?.kind === 'office' && location.officeId) || '',
  place: location?.kind === 'away' ? location.place : '',
  zone: (location?.kind === 'away' && location.zone) || '',
});

export const workSeedDraft = (marks: Marks, day: CalendarDay): WorkDraft => ({
  ...workPlaceFields(marks[0]?.loc ?? null),
  fromDay: day,
  toDay: day,
  part: marks[0]?.part ?? 'day',
});

/** The place marked for that part of the day, or for the whole day. */
function workMarkOn(marks: Marks, part: WorkLocationPart): WorkLocation | null {
  const on = (wanted: WorkLocationPart) => marks.find((mark) => mark.part === wanted)?.loc;
  return on(part) ?? on('day') ?? null;
}

const samePlace = (a: PlaceFields, b: PlaceFields) =>
  a.kind === b.kind && a.officeId === b.officeId && a.place === b.place && a.zone === b.zone;

export const sameWorkDraft = (a: WorkDraft, b: WorkDraft): boolean =>
  samePlace(a, b) && a.fromDay === b.fromDay && a.toDay === b.toDay && a.part === b.part;

/** Changes the part of the day and shows the place marked for it, unless the member has chosen another. */
export function pickWorkPart(draft: WorkDraft, part: WorkLocationPart, marks: Marks): WorkDraft {
  const isUntouched = samePlace(draft, workPlaceFields(workMarkOn(marks, draft.part)));
  const there = workMarkOn(marks, part);
  return { ...draft, ...(isUntouched && there ? workPlaceFields(there) : {}), part };
}

/** The mark over several days that this day belongs to. */
export function workStretchOf(marks: Marks): WorkLocationSpan | null {
  const span = marks.find((mark) => mark.part === 'day')?.span;
  return span && span.fromDay !== span.toDay ? span : null;
}

function workDraftLocation({ kind, officeId, place, zone }: PlaceFields): WorkLocation {
  if (kind === 'office') return officeId ? { kind, officeId } : { kind };
  if (kind === 'home') return { kind };
  return { kind, place: place.trim(), ...(zone.trim() ? { zone: zone.trim() } : {}) };
}

export const workDraftWrite = (draft: WorkDraft): WorkLocationWrite => ({
  fromDay: draft.fromDay,
  toDay: draft.toDay,
  part: draft.fromDay === draft.toDay ? draft.part : 'day',
  location: workDraftLocation(draft),
});

/** The days of a write; none if it isn't allowed or the marks of these days aren't loaded. */
function judgedDays({ fromDay, toDay, ...write }: WorkLocationWrite, read: WorkDays): CalendarDay[] {
  const isKnown =
    workLocationRefusal({ fromDay, toDay, ...write }, read.window) === null && read.covers(fromDay, toDay);
  return isKnown ? daysBetween(fromDay, toDay) : [];
}

const written = (own: WorkDay, { part, location }: WorkLocationWrite) =>
  applyWorkLocationToDay(own, part, location);

/** Compares with own marks only: marking the same place as the usual week is a change. */
export function workWriteChangesNothing(write: WorkLocationWrite, read: WorkDays, userId: string): boolean {
  const days = judgedDays(write, read);
  return (
    days.length > 0 &&
    days.every((day) => {
      const own = read.ownDayOf(userId, day);
      return sameWorkDay(own, written(own, write));
    })
  );
}

export function workFormLimitIssues(
  write: WorkLocationWrite,
  read: WorkDays,
  userId: string,
  limit: WorkLimit | null | undefined,
): string[] {
  const days = judgedDays(write, read);
  if (!limit || days.length === 0) return [];
  const changed = new Set(days);
  const usual = (day: CalendarDay) => workPatternDay(read.patternOf(userId), weekdayOfDay(day));
  const before = (day: CalendarDay) => read.dayOf(userId, day);
  const after = (day: CalendarDay) =>
    changed.has(day) ? overlayWorkDay(usual(day), written(read.ownDayOf(userId, day), write)) : before(day);
  // Remote days can't be counted in a week that isn't fully loaded.
  const isWhole = read.covers(workWeekOf(write.fromDay)[0]!, workWeekOf(write.toDay)[6]!);
  const judged = isWhole ? limit : { ...limit, maxRemoteDays: null };
  return workLimitIssues(judged, days, before, after, write.location ? undefined : usual);
}

export function workRangeReplacesHalves(write: WorkLocationWrite, read: WorkDays, userId: string): boolean {
  if (write.fromDay === write.toDay) return false;
  return judgedDays(write, read).some((day) => {
    const { am, pm } = read.ownDayOf(userId, day);
    return am !== null || pm !== null;
  });
}
