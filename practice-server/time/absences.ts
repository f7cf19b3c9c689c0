import { spansMeet } from '../../src/time/leave/absences';
import type { LeaveRequest, SickReport, TeamAbsence } from '../../src/time/records';
import {
  type CalendarDay,
  compareDays,
  type DaySpan,
  laterDay,
  shiftDay,
} from '../../src/vocabulary/dates/calendar';
import { zonedWallClockToTs } from '../../src/vocabulary/dates/zones';
import { MAX_TEAM_ABSENCE_RANGE_DAYS } from '../../src/vocabulary/limits';
import { tellMembers } from '../communities/communityFrames';
import type { CommunityRecord } from '../communities/communityRecords';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Hub } from '../hub';
import { memberTime, timeAnswer, timeOf } from './companyTime';
import { lastSickDay } from './leaveLedger';

/** The last day on which somebody is expected to be sick. */
const lastDayAway = (report: SickReport, today: CalendarDay): CalendarDay => {
  const { recoveredDay, expectedBackDay = today } = report;
  return laterDay(lastSickDay(report, today), recoveredDay ? '' : shiftDay(expectedBackDay, -1));
};

/** `zone`: the time zone in which the hours of part of a day are meant. */
function leaveAbsence({ fromDay, toDay, span }: LeaveRequest, zone: string): TeamAbsence {
  if (!span) return { fromDay, toDay };
  const [year = 0, month = 0, day = 0] = fromDay.split('-').map(Number);
  const at = (minute: number) => zonedWallClockToTs(year, month, day, minute, zone);
  return { fromDay, toDay, startTs: at(span.startMinute), endTs: at(span.endMinute) };
}

/** When a member is away, for leave or for sickness: colleagues are not told which. */
function absencesOf(company: CommunityRecord, userId: string, now: number, range: DaySpan): TeamAbsence[] {
  const time = timeOf(company);
  const { zone = 'UTC', today } = memberTime(company, userId, now);
  const leave = time.leaveRequests
    .filter((r) => r.userId === userId && r.state === 'approved')
    .map((r) => leaveAbsence(r, zone));
  const sick = time.sickReports
    .filter((r) => r.userId === userId && r.recoveredDay !== r.fromDay)
    .map((r) => ({ fromDay: r.fromDay, toDay: lastDayAway(r, today) }));
  return [...leave, ...sick]
    .filter((span) => spansMeet(span, range))
    .sort((a, b) => compareDays(a.fromDay, b.fromDay));
}

/** Which of these people are on leave or sick today. */
export const awayToday = (company: CommunityRecord, userIds: readonly string[], now: number): string[] =>
  userIds.filter((id) => {
    const { today } = memberTime(company, id, now);
    return absencesOf(company, id, now, { fromDay: today, toDay: today }).length > 0;
  });

export function tellAbsences(company: CommunityRecord, userId: string, range: DaySpan, hub: Hub): void {
  const { fromDay, toDay } = range;
  const spans = absencesOf(company, userId, hub.world.now(), range);
  const type = 'team-absence-update';
  tellMembers(company, { type, communityId: company.id, userId, fromDay, toDay, spans }, hub);
}

export const absences: Concern = {
  features: { teamAbsences: true },
  frames: {
    'team-absences-req': timeAnswer('team-absences', ({ company, frame, hub }) => {
      const range = { fromDay: text(frame, 'fromDay'), toDay: text(frame, 'toDay') };
      if (range.toDay > shiftDay(range.fromDay, MAX_TEAM_ABSENCE_RANGE_DAYS - 1)) return undefined;
      const members = [...company.members.keys()]
        .map((userId) => ({ userId, spans: absencesOf(company, userId, hub.world.now(), range) }))
        .filter(({ spans }) => spans.length > 0);
      return { ...range, members };
    }),
  },
};
