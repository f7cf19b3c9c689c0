// What the form for asking leave shows: the cost, what is left afterwards, and why a request can't go out.

import { hasPerm, PERM } from '../../vocabulary/community/permissions';
import { type CalendarDay, laterDay } from '../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../vocabulary/dates/timeLabels';
import { timeAbility } from '../approvals/timeAbility';
import { dayBlockMinutes, subtractDayBlocks } from '../hours/dayBlocks';
import { formatMinutes } from '../hours/durations';
import { HOURS_OFFLINE } from '../hours/hoursEditorRules';
import type { LeavePot, LeaveRequest, LeaveSpan } from '../records';
import { carriedClosedBy, carriedLapsingBy } from './carriedTexts';
import { approxLeaveDays, formatApproxDays } from './leaveBalance';
import { leaveCarryExpiryLabel } from './leaveCarry';
import { costlyDays, leaveCollides, leaveYearOfDay } from './leaveDays';
import { carriedRoomOn, splitForPots } from './leavePots';
import { LEAVE_DECISION_DAYS, named, type SentencePart, said } from './leaveTexts';
import type { LeaveStripDay, MyTimeView } from './myTimeView';

/** Whole days, half of a single day, or hours that the member enters. */
export type LeavePart = 'full' | 'morning' | 'afternoon' | 'other';

interface OwnHours {
  readonly startMinute: number | null;
  readonly endMinute: number | null;
}

export interface LeaveForm {
  readonly typeId: string;
  readonly from: CalendarDay;
  readonly to: CalendarDay;
  readonly note: string;
  readonly pot: LeavePot;
  readonly part: LeavePart;
  readonly hours: OwnHours;
}

export interface AskLeavePreview {
  readonly big: readonly SentencePart[] | null;
  readonly after: { readonly text: string; readonly approx: string | null; readonly over: boolean } | null;
  readonly notes: readonly string[];
  readonly small: string | null;
  readonly over: boolean;
}

/** The part of the day that is asked for; only a single day has one. */
export function shownHours({ from, to, part, hours: own }: LeaveForm, t: MyTimeView) {
  const offerHours = t.spansOn && from !== '' && from === to;
  const presets = offerHours ? t.presetsFor(from) : null;
  const isHalf = part === 'morning' || part === 'afternoon';
  const shownPart: LeavePart = isHalf && !presets ? 'full' : part;
  const { startMinute, endMinute } = own;
  let hours: LeaveSpan | null = null;
  if (presets && isHalf) hours = presets[part];
  if (offerHours && part === 'other' && startMinute !== null && endMinute !== null)
    hours = { startMinute, endMinute };
  const shown: OwnHours = hours ?? (shownPart === 'other' ? own : { startMinute: null, endMinute: null });
  return {
    offerHours,
    presets,
    shownPart,
    hours,
    hoursMissing: offerHours && shownPart === 'other' && hours === null,
    shownStart: shown.startMinute,
    shownEnd: shown.endMinute,
  };
}

type Price = Pick<LeaveRequest, 'days' | 'minutes'>;

/** Which hours the leave is charged to, this year's or carried ones, and what is left of them. */
function chargeOf({ from, pot }: LeaveForm, t: MyTimeView, deducts?: boolean, price?: Price) {
  const { days = [], minutes } = price ?? {};
  // Leave over New Year may end on days off, which cost the new year nothing.
  const years = [...new Set(costlyDays(days).map(({ dayKey }) => leaveYearOfDay(dayKey)))];
  const inYear = years.length === 1 && years[0] === t.year;
  const pots = inYear ? t.pots : undefined;
  const closedBy = pots ? carriedClosedBy(pots, from) : null;
  const fromCarried = t.carryOn && deducts !== false && (pots?.carried?.remainingMinutes ?? 0) > 0;
  const offerPot = fromCarried && closedBy === null;
  const remaining = t.balance?.remainingMinutes ?? null;
  const lapsing = pots ? carriedLapsingBy(pots, from) : 0;
  let expiryNote: string | null = null;
  if (fromCarried && closedBy !== null) {
    expiryNote = `Your carried hours expire on ${leaveCarryExpiryLabel(closedBy, t.year)}, so this comes from ${t.year}’s hours.`;
  } else if (fromCarried && lapsing > 0) {
    expiryNote = `${formatMinutes(lapsing)} of your carried hours expire before then.`;
  }
  return {
    years,
    inYear,
    offerPot,
    carriedMinutes: pots ? carriedRoomOn(pots, from) : 0,
    split: offerPot && pots && minutes !== undefined ? splitForPots(minutes, pot, pots, from) : null,
    remaining,
    after: minutes === undefined || remaining === null ? null : remaining - lapsing - minutes,
    expiryNote,
  };
}
type Charge = ReturnType<typeof chargeOf>;

function chargedTo({ years, remaining, split }: Charge, shownYear: string): string {
  const [first, last = first] = years;
  if (first !== last) return ` — charged to ${first} and ${last}’s leave, each year for its own days.`;
  return remaining !== null || first !== shownYear || split?.carried
    ? `, charged to ${first}’s leave.`
    : '. Your entitlement isn’t set yet, so there is no balance to take it from.';
}

function splitLine({ split, years }: Charge): string | null {
  if (!split) return null;
  const parts = [
    split.carried > 0 && `${formatMinutes(split.carried)} from carried hours`,
    split.year > 0 && `${formatMinutes(split.year)} from ${years[0]}’s hours`,
  ];
  return parts.filter(Boolean).join(' · ') || null;
}

interface Priced {
  readonly minutes: number | undefined;
  readonly isUnpriceable: boolean;
  readonly deducts: boolean | undefined;
  readonly typeName: string;
}

function previewOf(form: LeaveForm, t: MyTimeView, priced: Priced, charge: Charge): AskLeavePreview {
  const { minutes, isUnpriceable, deducts, typeName } = priced;
  const { inYear, after: left, expiryNote } = charge;
  const over = left !== null && left < 0 && deducts !== false;
  const small = [
    'Priced again when it’s approved — if your hours change in between, the approved cost is what counts.',
    ...(over && inYear ? ['Going over is allowed to ask for; approving it is the approver’s call.'] : []),
  ];
  const notes = [expiryNote, splitLine(charge)].filter((note) => note !== null);
  const rest = { after: null, notes, small: minutes === undefined ? null : small.join(' '), over };
  if (form.to > t.pricingTo) {
    const last = calendarDayLabel(t.pricingTo, t.todayKey);
    return { ...rest, big: [said(`That reaches past ${last}, the last day this can be priced here.`)] };
  }
  if (isUnpriceable) return { ...rest, big: null };
  if (minutes === undefined) return { ...rest, big: [said('Working out what it costs…')] };
  const cost = named(formatMinutes(minutes));
  if (deducts === false) {
    const words = ` of ${typeName}, which doesn’t come out of your balance.`;
    return { ...rest, big: [said('This is '), cost, said(words)] };
  }
  const big = [said('This uses '), cost];
  if (!inYear || left === null) return { ...rest, big: [...big, said(chargedTo(charge, t.year))] };
  const days = approxLeaveDays(left, t.scheduleOfYear);
  const text = `${formatMinutes(left)} ${left < 0 ? 'over' : 'left'}`;
  return {
    ...rest,
    big,
    after: { text, approx: days === null ? null : formatApproxDays(days), over: left < 0 },
  };
}

function routeOf({ actor }: MyTimeView, deducts: boolean | undefined): string {
  if (actor.isOwner) return 'You’re the owner, so your own leave is approved as soon as you send it.';
  // Only leave from the balance has a deadline.
  const deadline = deducts === false ? '' : ` — they have ${LEAVE_DECISION_DAYS} days to answer`;
  return `Goes to whoever above you approves leave${deadline}.`;
}

export function askLeaveView(form: LeaveForm, t: MyTimeView, { sending = false, online = true } = {}) {
  const { from, to } = form;
  // No other type takes the place of one that is no longer offered: its leave might cost hours.
  const typeId = t.liveTypes.some((type) => type.id === form.typeId) ? form.typeId : '';
  const typesKnown = t.types !== undefined;
  const isPriceable = typesKnown && t.scheduleFrom !== undefined && t.mine !== undefined;
  const ready = isPriceable && t.requestsReady;
  const { scheduleFrom } = t.self;
  const span = from && to ? { fromDay: from, toDay: to } : undefined;
  const part = shownHours(form, t);
  const { hours, hoursMissing } = part;
  const pricing = span && t.priceSpan(from, to, hours ?? undefined);
  const price = pricing?.unpriceable === undefined ? pricing : undefined;
  const minutes = price?.minutes;
  const ability = timeAbility('requestLeave', t.actor, t.self, {
    isCompany: t.isCompany,
    pendingCount: t.pendingCount,
    approvedDays: t.approvedDays,
    approvedCover: t.approvedCover,
    window: t.window,
    hours: hours ?? undefined,
    span,
    pricing,
  });
  const isAllowed = ability.state === 'enabled';
  const deducts = typeId ? t.typeDeducts(typeId) : undefined;
  const charge = chargeOf(form, t, deducts, price);
  const priced = {
    minutes,
    isUnpriceable: pricing?.unpriceable !== undefined,
    deducts,
    typeName: typeId ? t.typeName(typeId) : 'leave',
  };
  let live = '';
  if (!ready) live = online ? 'Checking your hours and open requests…' : '';
  else if (hoursMissing) live = 'Choose the hours you’ll be away.';
  else if (ability.state === 'disabled') live = ability.reason ?? '';
  const lacksKind = ready && isAllowed && !!span && !typeId;
  const route = lacksKind ? 'Choose the kind of leave, then you can send it.' : routeOf(t, deducts);

  return {
    ...form,
    ...part,
    typeId,
    typesKnown,
    managesLeave: hasPerm(t.actor.perms, PERM.MANAGE_LEAVE),
    ready,
    minDay: scheduleFrom ? laterDay(scheduleFrom, t.window.earliestDay) : t.window.earliestDay,
    /** The member's first schedule hasn't begun yet. */
    futureContract: scheduleFrom !== null && scheduleFrom > t.todayKey,
    pricingCapped: t.pricingTo < t.window.latestDay,
    span,
    ability,
    canSend:
      online &&
      ready &&
      isAllowed &&
      !sending &&
      !!typeId &&
      !!span &&
      !hoursMissing &&
      minutes !== undefined,
    sending,
    // These stay while the requests are read again after a reconnect: the note below them would move otherwise.
    strip: span && isPriceable ? t.daysOf(from, to) : [],
    deducts,
    offerPot: charge.offerPot,
    carriedMinutes: charge.carriedMinutes,
    /** Why the form can't be sent as it is; empty if it can. */
    live,
    preview: span && isPriceable && !hoursMissing && isAllowed ? previewOf(form, t, priced, charge) : null,
    /** The text beside the send button: who will decide, or why the request can't be sent now. */
    route: online ? route : HOURS_OFFLINE,
  };
}

export type AskLeaveView = ReturnType<typeof askLeaveView>;

/** The short text of one day in the strip of days. */
export function askStripDay(day: LeaveStripDay, hours?: LeaveSpan | null) {
  const { blocks, leave, leaveCover, holiday } = day;
  const minutes = blocks && dayBlockMinutes(subtractDayBlocks(blocks, leaveCover));
  let text = minutes === null ? 'no hours' : (holiday ?? '—');
  if (minutes) text = formatMinutes(minutes);
  if (leave) text = minutes ? `${text} · part on leave` : 'on leave';
  return { text, worked: !!minutes, blocked: leave && leaveCollides(leaveCover, hours ?? undefined) };
}
