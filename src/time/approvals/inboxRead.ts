// The requests that wait for an approver, as the shell counts them and the approvals screen lists them.
import type { Clock } from '../../platform/clock';
import { createStore } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import { isCompanyCommunity } from '../../vocabulary/community/communityKinds';
import { hasPerm, PERM } from '../../vocabulary/community/permissions';
import { HOUR_MS } from '../../vocabulary/dates/calendar';
import { createAskCycle, needsOf } from '../askCycle';
import { createAskOnce } from '../askOnce';
import type { HoursRequest, LeaveRequest } from '../records';
import { createScreenModel, type ScreenModel } from '../screenModel';
import type { TimeGateway } from '../timeGateway';
import { mergeTimeInbox, type TimeInboxItem } from './timeInbox';

interface TimeInboxState {
  readonly items: readonly TimeInboxItem[];
  /** Each list has been received at least once; it stays on the screen while a newer one is on its way. */
  readonly held: boolean;
  /** No list is missing or out of date. */
  readonly loaded: boolean;
  readonly failed: boolean;
  /** Every list was received again after the last `refresh`. */
  readonly refreshed: boolean;
}

interface TimeInbox extends ScreenModel<TimeInboxState> {
  retry(): void;
  /** Requests the lists even if they are loaded: only a newer one can prove a request gone. */
  refresh(): void;
}

interface Lists {
  readonly leave?: readonly LeaveRequest[] | undefined;
  readonly hours?: readonly HoursRequest[] | undefined;
}

export function createTimeInbox(gateway: TimeGateway, first: Community, clock: Clock): TimeInbox {
  const { id } = first;
  const once = createAskOnce(gateway, clock);
  const before = createStore<Lists>({});
  const names = { leave: `${id} inbox leave`, hours: `${id} inbox hours` };

  const requestLeave = () => gateway.time.requestLeaveRequests(id, 'pending');
  const requestHours = () => gateway.time.requestScheduleRequests(id, 'pending');

  const cycle = createAskCycle(gateway, id, clock, () => {
    once.followLine();
    const { needsLeave, needsHours } = read();
    const missing = strangers(model.get().items);
    if (!needsLeave) once.forget(names.leave);
    if (!needsHours) once.forget(names.hours);
    return needsOf(
      [needsLeave, 'leave', () => once.ask(names.leave, requestLeave)],
      [needsHours, 'hours', () => once.ask(names.hours, requestHours)],
      [missing !== '', `members ${missing}`, () => gateway.communities.requestRoster(id)],
    );
  });

  function read() {
    const { time, communities } = gateway;
    const isCompany = isCompanyCommunity((communities.all.get(id) ?? first).kind);
    const mask = isCompany ? communities.perms.get(id)?.community : 0;
    const [leave, hours] = [time.leaveRequests.get(id)?.pending, time.scheduleRequests.get(id)?.pending];
    const stale = time.stale.get(id);
    const decidesLeave = hasPerm(mask, PERM.APPROVE_LEAVE);
    const decidesHours = hasPerm(mask, PERM.APPROVE_SCHEDULE);
    return {
      decidesLeave,
      decidesHours,
      leave,
      hours,
      types: time.leaveTypes.get(id),
      needsLeave: decidesLeave && (!leave || !!stale?.pending),
      needsHours: decidesHours && (!hours || !!stale?.hoursPending),
      hasFailed: cycle.failed.get(),
      before: before.get(),
      // Makes the ages of the requests be computed again every hour.
      hour: Math.floor(clock.now() / HOUR_MS),
    };
  }

  /** The user ids, joined by spaces, of requesters who aren't in the loaded roster: they joined since. */
  function strangers(items: readonly TimeInboxItem[]): string {
    const roster = gateway.communities.rosters.get(id);
    const ids = new Set(items.map((item) => item.userId));
    return [...ids].filter((userId) => !roster?.has(userId)).join(' ');
  }

  const model = createScreenModel({
    sources: [gateway, before],
    whileOpen: [cycle],
    read,
    view(held): TimeInboxState {
      const { decidesLeave, decidesHours, leave, hours, types, needsLeave, needsHours } = held;
      const loaded = !needsLeave && !needsHours;
      return {
        items: mergeTimeInbox(decidesLeave ? leave : [], decidesHours ? hours : [], {
          now: clock.now(),
          deducts: (typeId) => types?.find((type) => type.id === typeId)?.deductsFromBalance,
        }),
        held: (!decidesLeave || !!leave) && (!decidesHours || !!hours),
        loaded,
        failed: !loaded && held.hasFailed,
        refreshed:
          loaded &&
          (!decidesLeave || leave !== held.before.leave) &&
          (!decidesHours || hours !== held.before.hours),
      };
    },
  });

  return {
    ...model,
    retry() {
      once.forget(names.leave);
      once.forget(names.hours);
      cycle.retry();
    },
    refresh() {
      const { decidesLeave, decidesHours, leave, hours } = read();
      before.set({ leave, hours });
      // A missing list is on its way already.
      if (decidesLeave && leave) requestLeave();
      if (decidesHours && hours) requestHours();
    },
  };
}
