// The model of the approvals screen: the requests that wait for the approver, and the one that a notification led to.
import type { Clock } from '../../platform/clock';
import { derived } from '../../state/live';
import { createStore } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import { isCompanyCommunity } from '../../vocabulary/community/communityKinds';
import { type DaySpan, earlierDay, laterDay } from '../../vocabulary/dates/calendar';
import { deviceTimeZone } from '../../vocabulary/dates/zones';
import { createAskCycle, needsOf } from '../askCycle';
import { scheduleZone, workClock } from '../hours/schedules';
import type { OutEntry } from '../leave/absences';
import { costlyDays } from '../leave/leaveDays';
import { createTeamAbsences } from '../leave/teamAbsencesRead';
import type { LeaveType } from '../records';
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
  /** Which colleagues are away on the requested days. */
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
  /** The focused request isn't in the approver's list, or no longer. */
  readonly gone: boolean;
  /** Without a connection, decisions are disabled: by the time one could be sent, the request may have changed. */
  readonly offline: boolean;
}

export interface Approvals extends ScreenModel<ApprovalsState> {
  /** To be called for each tap on a notification, even a second one about the same request. */
  focus(requestId: string, intent?: DecideIntent): void;
  disarm(): void;
  /** Requests the loaded lists again: balances in them change without notice, all of them at New Year. */
  renew(): void;
  retry(): void;
}

interface Focus {
  readonly requestId: string;
  /** The decision pressed in the notification, until the row was armed with it or turned out not to allow it. */
  readonly intent?: DecideIntent | undefined;
  readonly isGone?: boolean;
}

/** The days of all requested leave. */
function daysOf(items: readonly TimeInboxItem[], today: string): DaySpan | null {
  const leave = items.filter((item) => item.kind === 'leave' && item.fromDay && item.toDay >= today);
  const [first] = leave;
  if (!first) return null;
  return leave.reduce<DaySpan>(
    (days, { fromDay, toDay }) => ({
      fromDay: earlierDay(days.fromDay, fromDay),
      toDay: laterDay(days.toDay, toDay),
    }),
    first,
  );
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
  const cycle = createAskCycle(gateway, id, clock, () => {
    const { time } = gateway;
    return needsOf(
      [!time.leaveTypes.has(id), 'types', () => time.requestLeaveTypes(id)],
      [
        !time.memberSchedules.get(id)?.has(selfId),
        'schedules',
        () => time.requestMemberSchedules(id, selfId),
      ],
    );
  });
  const steady = createSteadyRoster();
  const typeNameIn = derived(
    (types: readonly LeaveType[] | undefined) => (typeId: string) =>
      types?.find((type) => type.id === typeId)?.name ?? 'Leave',
  );
  const focused = createStore<Focus | null>(null);
  const armed = createStore<ApprovalsState['armed']>(null);

  /** The company's time zone, taken from the approver's own schedule; the device's when that isn't known. */
  const companyZone = () =>
    scheduleZone(gateway.time.memberSchedules.get(id)?.get(selfId) ?? [], clock.now()) ?? deviceTimeZone();

  let shown: ReadonlyMap<string, ApprovalRow> = new Map();
  /** Lists come whole with each change of one request; the other rows stay the very same, and aren't drawn again. */
  function steadyRows(rows: readonly ApprovalRow[]): readonly ApprovalRow[] {
    const before = shown;
    const steadyRow = (row: ApprovalRow) => {
      const content = JSON.stringify(row);
      return [content, before.get(content) ?? row] as const;
    };
    shown = new Map(rows.map(steadyRow));
    return [...shown.values()];
  }

  const model = createScreenModel({
    sources: [gateway, inbox, team, focused, armed],
    whileOpen: [cycle],
    read() {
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
        today: workClock(companyZone(), clock.now()).today,
      };
    },
    view({
      community,
      inbox: { items, held, loaded, failed },
      absences,
      types,
      roster,
      perms,
      today,
      ...now
    }) {
      const actor = timeActorOf(community, selfId, perms, roster?.get(selfId));
      const nameOf = (userId: string) => roster?.get(userId)?.displayName ?? 'someone';
      // The approver's own absences count too.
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
        if (item.kind === 'hours') return [];
        // Nobody is missed on a day off. Of leave that has begun while it waited, only the days ahead are known.
        const ahead = costlyDays(item.leave.days).filter(({ dayKey }) => dayKey >= today);
        const [fromDay, toDay] = [ahead[0]?.dayKey, ahead.at(-1)?.dayKey];
        if (!fromDay || !toDay || !absences.covers(fromDay, toDay)) return [];
        const asked = { userId: item.userId, fromDay, toDay };
        return approverOutLines({ asked, out, nameOf, roster, labelFor });
      };
      return {
        rows: steadyRows(
          items.map((item) => ({
            item,
            who: nameOf(item.userId),
            ageLine: inboxAgeLine(item),
            decide: abilityFor(item),
            outLines: outLinesOf(item),
          })),
        ),
        held,
        loaded,
        failed,
        typeName: typeNameIn(types),
        focusedId: now.focus?.requestId ?? null,
        armed: now.armed,
        gone: now.focus?.isGone === true,
        offline: now.offline,
      } satisfies ApprovalsState;
    },
    follow() {
      const { items, loaded, refreshed } = inbox.get();
      const days = daysOf(items, workClock(companyZone(), clock.now()).today);
      setDays(days);
      if (loaded && gateway.authed) followFocus(refreshed);
      const held = armed.get();
      if (held && loaded && !items.some((item) => item.id === held.requestId)) armed.set(null);
    },
  });

  let asked: DaySpan | null = null;
  function setDays(days: DaySpan | null): void {
    if (days?.fromDay === asked?.fromDay && days?.toDay === asked?.toDay) return;
    asked = days;
    team.setRange(days);
  }

  function followFocus(isNewList: boolean): void {
    const now = focused.get();
    if (!now || now.isGone) return;
    const { requestId, intent } = now;
    const row = model.get().rows.find(({ item }) => item.id === requestId);
    // A list from before the tap may lack a newer request, so only a later one proves it gone.
    if (!row && isNewList) focused.set({ requestId, isGone: true });
    // Arming waits until the roster has the member who asked: before that, the row offers no decision.
    if (!intent || !row || row.decide.state === 'hidden') return;
    focused.set({ requestId });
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
      if (!inbox.get().items.some((item) => item.id === requestId)) inbox.refresh();
      focused.set({ requestId, intent });
    },
    disarm: () => armed.set(null),
    renew() {
      team.renew();
      if (gateway.authed) inbox.refresh();
    },
    retry: inbox.retry,
  };
}
