import { TIME_REFUSALS } from '../../src/time/approvals/timeRefusals';
import type { SickReport } from '../../src/time/records';
import {
  isSickReportOpen,
  sickRecoveredRefusal,
  sickReportRefusal,
} from '../../src/time/sickness/sickChecks';
import { hasPerm, PERM } from '../../src/vocabulary/community/permissions';
import { laterDay } from '../../src/vocabulary/dates/calendar';
import { given } from '../../src/vocabulary/given';
import { NOT_ALLOWED } from '../communities/communityFrames';
import { type CommunityRecord, outranks, rightsOf } from '../communities/communityRecords';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import { tellAbsences } from './absences';
import { memberTime, replaced, type TimeAsk, timeAnswer, timeAsk, timeOf } from './companyTime';
import { lastSickDay } from './leaveLedger';
import { tellLeave } from './leaveViews';
import { notifyTime } from './timeNotices';

const GONE = 'That report is gone.';

const handlesSickness = (company: CommunityRecord, userId: string): boolean =>
  [PERM.APPROVE_LEAVE, PERM.MANAGE_LEAVE].some((right) => hasPerm(rightsOf(company, userId), right));

const handlersOf = (company: CommunityRecord, userId: string): string[] =>
  [...company.members.keys()].filter((id) => id !== userId && handlesSickness(company, id));

function reportList(company: CommunityRecord, reader: string, scope: string) {
  const { sickReports } = timeOf(company);
  const open = scope === 'open' && handlesSickness(company, reader);
  const wanted = (r: SickReport) => (open ? isSickReportOpen(r) && r.userId !== reader : r.userId === reader);
  const reports = scope === 'open' && !open ? [] : sickReports.filter(wanted).reverse();
  return { communityId: company.id, scope: scope === 'open' ? scope : 'mine', reports };
}

function tell(company: CommunityRecord, report: SickReport, hub: Hub): void {
  const { userId, fromDay } = report;
  const list = (scope: string) => (reader: string) => ({
    type: 'sick-reports',
    ...reportList(company, reader, scope),
  });
  hub.push([userId], list('mine'));
  hub.push(handlersOf(company, userId), list('open'));
  const { today } = memberTime(company, userId, hub.world.now());
  const days = { fromDay, toDay: laterDay(report.expectedBackDay ?? today, fromDay) };
  tellAbsences(company, userId, days, hub);
  // Leave requests change too, as the hours of days of sickness are given back.
  const meant = timeOf(company).leaveRequests.find((r) => r.userId === userId && r.toDay >= fromDay);
  if (meant) tellLeave(company, meant, hub);
}

function report({ company, time, me, frame, hub }: TimeAsk): string | undefined {
  const userId = text(frame, 'userId') || me;
  const [fromDay, expectedBackDay] = [text(frame, 'fromDay'), text(frame, 'expectedBackDay') || undefined];
  if (userId !== me && !(handlesSickness(company, me) && company.members.has(userId))) return NOT_ALLOWED;
  if (userId !== me && !outranks(company, me, userId)) return TIME_REFUSALS.reportSickRank;
  const { today, schedules } = memberTime(company, userId, hub.world.now());
  if (schedules.length === 0) return TIME_REFUSALS.sickNoSchedule;
  const refusal = sickReportRefusal(fromDay, expectedBackDay, today);
  if (refusal) return refusal;
  const own = time.sickReports.filter((r) => r.userId === userId);
  const open = own.find(isSickReportOpen);
  if (open) return TIME_REFUSALS.sickAlreadyOpen(open.fromDay);
  if (own.some((r) => lastSickDay(r, today) >= fromDay)) return TIME_REFUSALS.sickOverlap(fromDay);
  const made = given({ id: newId(), userId, fromDay, expectedBackDay, reportedBy: me }) as SickReport;
  time.sickReports.push(made);
  tell(company, made, hub);
  const item = { id: made.id, kind: 'sick', userId, fromDay };
  notifyTime(company, handlersOf(company, userId), { kind: 'absence', item }, hub);
  return undefined;
}

function recover({ company, time, me, frame, hub }: TimeAsk): string | undefined {
  const held = time.sickReports.find((r) => r.id === text(frame, 'reportId'));
  const recoveredDay = text(frame, 'recoveredDay');
  if (!held || !isSickReportOpen(held)) return GONE;
  if (held.userId !== me && !(handlesSickness(company, me) && outranks(company, me, held.userId)))
    return NOT_ALLOWED;
  const { today } = memberTime(company, held.userId, hub.world.now());
  const refusal = sickRecoveredRefusal(held.fromDay, recoveredDay, today);
  if (refusal) return refusal;
  if (recoveredDay === held.fromDay && held.reportedBy !== me) return TIME_REFUSALS.sickWithdrawFiled;
  const next = { ...held, recoveredDay };
  replaced(time.sickReports, next);
  tell(company, next, hub);
  return undefined;
}

function acknowledge({ company, time, me, frame, hub }: TimeAsk): string | undefined {
  const held = time.sickReports.find((r) => r.id === text(frame, 'reportId'));
  if (!held) return GONE;
  if (held.userId === me || !handlesSickness(company, me)) return NOT_ALLOWED;
  const next = { ...held, ackedBy: me };
  replaced(time.sickReports, next);
  tell(company, next, hub);
  return undefined;
}

export const sickness: Concern = {
  features: { sickReports: true },
  frames: {
    'sick-reports-req': timeAnswer('sick-reports', ({ company, me, frame }) =>
      reportList(company, me, text(frame, 'scope')),
    ),
    'sick-report': timeAsk(report),
    'sick-recovered': timeAsk(recover, 'reportId'),
    'sick-ack': timeAsk(acknowledge, 'reportId'),
  },
};
