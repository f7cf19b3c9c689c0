// Who of a company is away on the days that a screen shows.
import type { Clock } from '../../platform/clock';
import { createStore } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import { isCompanyCommunity } from '../../vocabulary/community/communityKinds';
import { type CalendarDay, dayKey, earlierDay, shiftDay } from '../../vocabulary/dates/calendar';
import { MAX_TEAM_ABSENCE_RANGE_DAYS, SCHEDULE_HORIZON_DEFAULT_DAYS } from '../../vocabulary/limits';
import { createAskCycle, needsOf, REASK_TRIES } from '../askCycle';
import { clampDays } from '../places/workDays';
import { createScreenModel, type ScreenModel } from '../screenModel';
import { createSteadyRoster } from '../steadyRoster';
import type { TimeGateway } from '../timeGateway';
import { type DaySpan, type OutEntry, teamAbsenceWindow } from './absences';

export type ReadState = 'off' | 'loading' | 'ready' | 'failed';

export interface TeamAbsencesState {
  readonly available: boolean;
  /** Absences of everybody but the viewer. */
  readonly out: readonly OutEntry[];
  /** The viewer's own absences: an approver who is away counts too. */
  readonly own: readonly OutEntry[];
  readonly state: ReadState;
  covers(fromDay: CalendarDay, toDay: CalendarDay): boolean;
}

export interface TeamAbsencesRead extends ScreenModel<TeamAbsencesState> {
  /** The days to show; null for none. */
  setRange(range: DaySpan | null): void;
}

export function createTeamAbsences(
  gateway: TimeGateway,
  first: Community,
  selfId: string,
  clock: Clock,
): TeamAbsencesRead {
  const { id } = first;
  const range = createStore<DaySpan | null>(null);
  const cycle = createAskCycle(gateway, id, clock);
  const steady = createSteadyRoster();

  const community = () => gateway.communities.all.get(id) ?? first;
  const isAvailable = () => isCompanyCommunity(community().kind) && gateway.features.teamAbsences === true;

  function knownAhead(): DaySpan {
    const { scheduleHorizonDays = SCHEDULE_HORIZON_DEFAULT_DAYS } = community();
    return teamAbsenceWindow(dayKey(clock.now()), scheduleHorizonDays);
  }

  /** The shown days as far as absences are known ahead. */
  function wantedDays(): DaySpan | null {
    const shown = range.get();
    return shown?.fromDay && shown.toDay && isAvailable() ? clampDays(shown, knownAhead()) : null;
  }

  function isCovered({ fromDay, toDay }: DaySpan): boolean {
    const held = gateway.time.teamAbsences.get(id);
    return held !== undefined && held.fromDay <= fromDay && held.toDay >= toDay;
  }

  /** The wanted days from the first missing one on, as many as one answer covers. */
  function missingDays({ fromDay }: DaySpan, isStale: boolean): DaySpan {
    const held = gateway.time.teamAbsences.get(id);
    const isBegun = !isStale && held !== undefined && held.fromDay <= fromDay && held.toDay >= fromDay;
    const first = isBegun ? shiftDay(held.toDay, 1) : fromDay;
    const last = shiftDay(first, MAX_TEAM_ABSENCE_RANGE_DAYS - 1);
    return { fromDay: first, toDay: earlierDay(last, knownAhead().toDay) };
  }

  function readState(): ReadState {
    const wanted = wantedDays();
    if (!wanted) return 'off';
    if (isCovered(wanted)) return 'ready';
    return cycle.tries.get() >= REASK_TRIES ? 'failed' : 'loading';
  }

  const model = createScreenModel({
    sources: [gateway, range, cycle.tries],
    read: () => ({
      available: isAvailable(),
      held: gateway.time.teamAbsences.get(id),
      roster: steady(gateway.communities.rosters.get(id)),
      state: readState(),
    }),
    view({ available, held, roster, state }): TeamAbsencesState {
      const known = available ? [...(held?.byUser ?? [])] : [];
      const all = known
        .filter(([userId]) => !roster || roster.has(userId))
        .flatMap(([userId, spans]) => spans.map((span) => ({ ...span, userId })));
      return {
        available,
        out: all.filter(({ userId }) => userId !== selfId),
        own: all.filter(({ userId }) => userId === selfId),
        state,
        covers: (fromDay, toDay) =>
          available && held !== undefined && held.fromDay <= fromDay && held.toDay >= toDay,
      };
    },
    follow() {
      const wanted = wantedDays();
      const isStale = !!gateway.time.leaveStale.get(id)?.absences;
      const { fromDay, toDay } = wanted ? missingDays(wanted, isStale) : { fromDay: '', toDay: '' };
      cycle.follow(
        needsOf([
          wanted !== null && (isStale || !isCovered(wanted)),
          `${fromDay} ${toDay}`,
          () => gateway.time.requestTeamAbsences(id, fromDay, toDay),
        ]),
      );
    },
    close: cycle.stop,
  });
  return { ...model, setRange: range.set };
}
