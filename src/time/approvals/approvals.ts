// The model of the approvals screen: what waits for the approver, and the request that a notification led to.
import type { Clock } from '../../platform/clock';
import { createStore } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import { isCompanyCommunity } from '../../vocabulary/community/communityKinds';
import { dayKey, earlierDay, laterDay, shiftDay } from '../../vocabulary/dates/calendar';
import { deviceTimeZone } from '../../vocabulary/dates/zones';
import { MAX_TEAM_ABSENCE_RANGE_DAYS } from '../../vocabulary/limits';
import { createAskCycle, needsOf } from '../askCycle';
import { scheduleZone, workClock } from '../hours/schedules';
import { type DaySpan, leaveAbsence, type OutEntry } from '../leave/absences';
import { createTeamAbsences } from '../leave/teamAbsencesRead';
import { createScreenModel, type ScreenModel } from '../screenModel';
import { createSteadyRoster } from '../steadyRoster';
import type { TimeGateway } from '../timeGateway';
import { approverOutLines } from './approverLines';
import { createTimeInbox } from './inboxRead';
import { parseRequestState } from './requestStates';
import { HIDDEN, type TimeAbility, timeAbility } from './timeAbility';
import { timeActorOf, timeSubjectOf } from './timeActor';
import { inboxAgeLine, type TimeInboxItem } from './timeInbox';

export type DecideIntent = 'approve' | 'decline';

export interface ApprovalRow {
  readonly item: TimeInboxItem;
  readonly who: string;
  readonly ageLine: string;
  readonly decide: TimeAbility;
  /** Who else is away then. */
  readonly outLines: readonly string[];
}

interface ApprovalsState {
  readonly rows: readonly ApprovalRow[];
  readonly held: boolean;
  readonly loaded: boolean;
  readonly failed: boolean;
  readonly typeName: (typeId: string) => string;
  /** The request that a notification pointed at. */
  readonly focusedId: string | null;
  /** The decision pressed in a notification, which the person still confirms. */
  readonly armed: { readonly requestId: string; readonly intent: DecideIntent } | null;
  /** The focused request doesn't wait here. */
  readonly gone: boolean;
  /** A decision made now would be overtaken by whatever comes first when the line is back. */
  readonly offline: boolean;
}

export interface Approvals extends ScreenModel<ApprovalsState> {
  /** For each tap on a notification, also when it is about the same request again. */
  focus(requestId: string, intent?: DecideIntent): void;
  disarm(): void;
  /** Asks anew for the lists that are held: the balances in them change without a word, all of them with the year. */
  renew(): void;
  retry(): void;
}

interface Focus {
  readonly requestId: string;
  /** Until the row is armed with it, or can't be. */
  readonly intent?: DecideIntent | undefined;
  readonly state: 'looking' | 'found' | 'gone';
}

/** The days of all requests for leave, as many as one answer about absences holds and those of the focused one. */
function daysOf(
  items: readonly TimeInboxItem[],
  focusedId: string | undefined,
  today: string,
): DaySpan | null {
  const leave = items.filter((item) => item.kind === 'leave' && item.fromDay && item.toDay >= today);
  const [first] = leave;
  if (!first) return null;
  const all = leave.reduce<DaySpan>(
    (days, { fromDay, toDay }) => ({
      fromDay: earlierDay(days.fromDay, fromDay),
      toDay: laterDay(days.toDay, toDay),
    }),
    first,
  );
  const focused = leave.find((item) => item.id === focusedId);
  if (!focused) return all;
  const edge = shiftDay(focused.toDay, 1 - MAX_TEAM_ABSENCE_RANGE_DAYS);
  return { fromDay: laterDay(all.fromDay, edge), toDay: all.toDay };
}

export function createApprovals(
  gateway: TimeGateway,
  first: Community,
  selfId: string,
  labelFor: (day: string) => string,
  clock: Clock,
): Approvals {
  const { id } = first;
  const inbox = createTimeInbox(gateway, first, clock);
  const team = createTeamAbsences(gateway, first, selfId, clock);
  const cycle = createAskCycle(gateway, id, clock);
  const steady = createSteadyRoster();
  const focused = createStore<Focus | null>(null);
  const armed = createStore<ApprovalsState['armed']>(null);

  /** The company's clock, as far as an approver knows it: that of their own schedule. */
  const companyZone = () =>
    scheduleZone(gateway.time.memberSchedules.get(id)?.get(selfId) ?? [], clock.now()) ?? deviceTimeZone();

  const model = createScreenModel({
    sources: [gateway, inbox, team, focused, armed],
    read() {
      const zone = companyZone();
      return {
        community: gateway.communities.all.get(id) ?? first,
        inbox: inbox.get(),
        absences: team.get(),
        types: gateway.time.leaveTypes.get(id),
        roster: steady(gateway.communities.rosters.get(id)),
        perms: gateway.communities.perms.get(id),
        focus: focused.get(),
        armed: armed.get(),
        offline: !gateway.authed,
        zone,
        // How long ago people asked goes by the day.
        today: workClock(zone, clock.now()).today,
      };
    },
    view({
      community,
      inbox: { items, held, loaded, failed },
      absences,
      types: known,
      roster,
      perms,
      zone,
      ...now
    }) {
      const actor = timeActorOf(community, selfId, perms, roster?.get(selfId));
      const nameOf = (userId: string) => roster?.get(userId)?.displayName ?? 'someone';
      // An approver who is away then counts among those who are.
      const out: readonly OutEntry[] = [...absences.out, ...absences.own];
      const abilityFor = (item: TimeInboxItem): TimeAbility => {
        if (item.kind === 'hours') return { state: 'enabled' };
        const asker = roster?.get(item.userId);
        if (!asker) return HIDDEN;
        return timeAbility('decideLeave', actor, timeSubjectOf(community, asker), {
          isCompany: isCompanyCommunity(community.kind),
          requestState: parseRequestState(item.leave.state),
        });
      };
      const outLinesOf = (item: TimeInboxItem) => {
        if (item.kind === 'hours' || !absences.covers(item.fromDay, item.toDay)) return [];
        const asked = { userId: item.userId, ...leaveAbsence(item.leave, zone) };
        return approverOutLines({ asked, out, nameOf, roster, labelFor });
      };
      return {
        rows: items.map((item) => ({
          item,
          who: nameOf(item.userId),
          ageLine: inboxAgeLine(item, clock.now(), zone),
          decide: abilityFor(item),
          outLines: outLinesOf(item),
        })),
        held,
        loaded,
        failed,
        typeName: (typeId) => known?.find((type) => type.id === typeId)?.name ?? 'Leave',
        focusedId: now.focus?.requestId ?? null,
        armed: now.armed,
        gone: now.focus?.state === 'gone',
        offline: now.offline,
      } satisfies ApprovalsState;
    },
    follow() {
      const { items, refreshed } = inbox.get();
      const { time, authed } = gateway;
      const schedules = time.memberSchedules.get(id);
      cycle.follow(
        needsOf(
          [!time.leaveTypes.has(id), 'types', () => time.requestLeaveTypes(id)],
          [!schedules?.has(selfId), 'schedules', () => time.requestMemberSchedules(id, selfId)],
        ),
      );
      const days = daysOf(items, focused.get()?.requestId, dayKey(clock.now()));
      setDays(days);
      followFocus(refreshed && authed);
      const held = armed.get();
      if (held && inbox.get().loaded && !items.some((item) => item.id === held.requestId)) armed.set(null);
    },
    close: cycle.stop,
  });

  let asked: DaySpan | null = null;
  function setDays(days: DaySpan | null): void {
    if (days?.fromDay === asked?.fromDay && days?.toDay === asked?.toDay) return;
    asked = days;
    team.setRange(days);
  }

  function followFocus(isNewList: boolean): void {
    const now = focused.get();
    if (!now || now.state === 'gone') return;
    const row = model.get().rows.find(({ item }) => item.id === now.requestId);
    if (now.state === 'looking') {
      if (row) focused.set({ ...now, state: 'found' });
      // A list from before the tap knows nothing of a request that was made since.
      else if (isNewList) focused.set({ ...now, state: 'gone' });
      return;
    }
    // While it can't be told who asked, the choice waits.
    if (!now.intent || !row || row.decide.state === 'hidden') return;
    const { requestId, intent } = now;
    focused.set({ requestId, state: 'found' });
    if (row.decide.state === 'enabled') armed.set({ requestId, intent });
  }

  return {
    ...model,
    open() {
      const ends = [inbox.open(), team.open(), model.open()];
      return () => {
        for (const end of ends) end();
      };
    },
    focus(requestId, intent) {
      armed.set(null);
      const isHeld = inbox.get().items.some((item) => item.id === requestId);
      if (!isHeld) inbox.refresh();
      focused.set({ requestId, intent, state: isHeld ? 'found' : 'looking' });
    },
    disarm: () => armed.set(null),
    renew() {
      if (gateway.authed && inbox.get().loaded) inbox.refresh();
    },
    retry: inbox.retry,
  };
}
