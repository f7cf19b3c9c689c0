import { normalizeWorkPattern, workPatternRefusal } from '../../src/time/places/usualWeek';
import {
  applyWorkLocationToDay,
  clampDays,
  replaceWorkLocationRange,
  type WorkLocationMark,
  type WorkLocationPart,
  workDayMarksOf,
  workLocationOn,
  workLocationSpans,
  workLocationWindow,
} from '../../src/time/places/workDays';
import { normalizeWorkLimit, workLimitIssues, workPatternLimitIssues } from '../../src/time/places/workLimit';
import { workLocation, workPattern } from '../../src/time/places/workLocationFrames';
import { type WorkLocationWrite, workLocationRefusal } from '../../src/time/places/workPlaces';
import { type CalendarDay, daysBetween } from '../../src/vocabulary/dates/calendar';
import { tellMembers } from '../communities/communityFrames';
import type { CommunityRecord } from '../communities/communityRecords';
import type { Concern } from '../concern';
import { text } from '../fields';
import { horizonOf, memberTime, type TimeAsk, timeAnswer, timeAsk } from './companyTime';

const OFF = 'Your company has switched this off.';
const isOff = ({ companyPolicy }: CommunityRecord) => companyPolicy?.workLocationsOff === true;

function readWrite({ frame }: TimeAsk): WorkLocationWrite | undefined {
  const location = frame.location === null ? null : workLocation(frame.location);
  const [fromDay, toDay] = [text(frame, 'fromDay'), text(frame, 'toDay')];
  return location === undefined
    ? undefined
    : { fromDay, toDay, part: text(frame, 'part') as WorkLocationPart, location };
}

function mark(asked: TimeAsk): string | undefined {
  const { company, time, me, frame, hub } = asked;
  const write = readWrite(asked);
  // After the company has switched marks off, they can still be removed.
  if (!write || (isOff(company) && write.location)) return OFF;
  const { today } = memberTime(company, me, hub.world.now());
  const refusal = workLocationRefusal(write, workLocationWindow(today, horizonOf(company)));
  if (refusal) return refusal;
  const { fromDay, toDay } = write;
  const held = time.places.get(me) ?? [];
  const usual = time.usualWeeks.get(me) ?? [];
  const days = daysBetween(fromDay, toDay);
  const marks = days.flatMap((day): WorkLocationMark[] =>
    workDayMarksOf(day, applyWorkLocationToDay(workLocationOn(held, day), write.part, write.location)),
  );
  const next = replaceWorkLocationRange(held, fromDay, toDay, workLocationSpans(marks));
  const limit = normalizeWorkLimit(company.companyPolicy?.workLimit);
  const shown = (spans: typeof held) => (day: CalendarDay) => workLocationOn(spans, day, usual);
  const issue = limit?.block && write.location && workLimitIssues(limit, days, shown(held), shown(next))[0];
  if (issue) return issue;
  time.places.set(me, next);
  const spans = isOff(company) ? [] : next.flatMap((span) => clampDays(span, write) ?? []);
  const news = { communityId: company.id, userId: me, fromDay, toDay, spans };
  tellMembers(company, { type: 'work-location-update', ...news, appliedNonce: text(frame, 'nonce') }, hub);
  return undefined;
}

function setUsualWeek({ company, time, me, frame, hub }: TimeAsk): string | undefined {
  const days = workPattern(frame.days) ?? [];
  if (isOff(company) && days.length > 0) return OFF;
  const refusal = workPatternRefusal(days);
  if (refusal) return refusal;
  const week = normalizeWorkPattern(days);
  const limit = normalizeWorkLimit(company.companyPolicy?.workLimit);
  const issue = limit?.block && workPatternLimitIssues(limit, time.usualWeeks.get(me) ?? [], week)[0];
  if (issue) return issue;
  time.usualWeeks.set(me, week);
  const news = { communityId: company.id, userId: me, days: week, appliedNonce: text(frame, 'nonce') };
  tellMembers(company, { type: 'work-pattern-update', ...news }, hub);
  return undefined;
}

export const workPlaces: Concern = {
  features: { workLocations: true, workPatterns: true },
  frames: {
    'work-locations-req': timeAnswer('work-locations', ({ company, time, frame }) => {
      const range = { fromDay: text(frame, 'fromDay'), toDay: text(frame, 'toDay') };
      if (isOff(company)) return undefined;
      const members = [...company.members.keys()].map((userId) => ({
        userId,
        spans: (time.places.get(userId) ?? []).flatMap((span) => clampDays(span, range) ?? []),
      }));
      return { ...range, members: members.filter(({ spans }) => spans.length > 0), offices: time.offices };
    }),
    'work-offices-req': timeAnswer('work-offices', ({ time }) => ({ offices: time.offices })),
    'work-patterns-req': timeAnswer('work-patterns', ({ company, time }) => {
      if (isOff(company)) return undefined;
      const weeks = [...time.usualWeeks].filter(([userId]) => company.members.has(userId));
      return { members: weeks.map(([userId, days]) => ({ userId, days })) };
    }),
    'work-location-set': timeAsk(mark),
    'work-pattern-set': timeAsk(setUsualWeek),
  },
};
