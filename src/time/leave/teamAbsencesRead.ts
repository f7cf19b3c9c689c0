// Who of a company is away on the days that a screen shows.
import type { Clock } from '../../platform/clock';
import { createStore } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import { isCompanyCommunity } from '../../vocabulary/community/communityKinds';
import {
  type CalendarDay,
  type DaySpan,
  dayKey,
  earlierDay,
  shiftDay,
} from '../../vocabulary/dates/calendar';
import { MAX_TEAM_ABSENCE_RANGE_DAYS, SCHEDULE_HORIZON_DEFAULT_DAYS } from '../../vocabulary/limits';
import { createAskCycle, needsOf } from '../askCycle';
import { scheduleZone, workClock } from '../hours/schedules';
import { firstUncoveredDays } from '../places/heldDays';
import { clampDays } from '../places/workDays';
import type { TeamAbsences } from '../records';
import { createScreenModel, type ScreenModel } from '../screenModel';
import { createSteadyRoster } from '../steadyRoster';
import type { TimeGateway } from '../timeGateway';
import { type OutEntry, teamAbsenceWindow } from './absences';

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

interface TeamAbsencesRead extends ScreenModel<TeamAbsencesState> {
  /** The days to show; null for none. */
  setRange(range: DaySpan | null): void;
  /**
   * Requests the absences again. To be called on each new day: somebody who is sick without an end is then away for a
   * day longer, and the server doesn't tell.
   */
  renew(): void;
}

const isHeld = (held: TeamAbsences | undefined, days: DaySpan): boolean =>
  held !== undefined && !firstUncoveredDays(held.days, days);

export function createTeamAbsences(
  gateway: TimeGateway,
  first: Community,
  selfId: string,
  clock: Clock,
): TeamAbsencesRead {
  const { id } = first;
  const range = createStore<DaySpan | null>(null);
  const cycle = createAskCycle(gateway, id, clock, () => {
    const missing = missingDays();
    const { fromDay, toDay } = missing ?? { fromDay: '', toDay: '' };
    const ask = () => gateway.time.requestTeamAbsences(id, fromDay, toDay);
    return needsOf([missing !== null, `${fromDay} ${toDay}`, ask]);
  });
  const steady = createSteadyRoster();

  const community = () => gateway.communities.all.get(id) ?? first;
  const isAvailable = () => isCompanyCommunity(community().kind) && gateway.features.teamAbsences === true;

  /**
   * The days for which the company plans ahead; nothing is known of later absences. While the viewer travels, it may
   * still be yesterday where they work.
   */
  function planned(): DaySpan {
    const { scheduleHorizonDays = SCHEDULE_HORIZON_DEFAULT_DAYS } = community();
    const now = clock.now();
    const { fromDay, toDay } = teamAbsenceWindow(dayKey(now), scheduleHorizonDays);
    const zone = scheduleZone(gateway.time.memberSchedules.get(id)?.get(selfId) ?? [], now);
    return { fromDay: earlierDay(fromDay, workClock(zone, now).today), toDay };
  }

  function wantedDays(): DaySpan | null {
    const shown = range.get();
    return shown?.fromDay && shown.toDay && isAvailable() ? clampDays(shown, planned()) : null;
  }

  /** What to ask next: as many days as one answer covers, from the first missing one on. */
  function missingDays(): DaySpan | null {
    const wanted = wantedDays();
    const gap = wanted && firstUncoveredDays(gateway.time.teamAbsences.get(id)?.fresh ?? [], wanted);
    if (!gap) return null;
    const last = shiftDay(gap.fromDay, MAX_TEAM_ABSENCE_RANGE_DAYS - 1);
    return { fromDay: gap.fromDay, toDay: earlierDay(last, planned().toDay) };
  }

  function readState(): ReadState {
    const wanted = wantedDays();
    if (!wanted) return 'off';
    if (isHeld(gateway.time.teamAbsences.get(id), wanted)) return 'ready';
    return cycle.failed.get() ? 'failed' : 'loading';
  }

  const model = createScreenModel({
    sources: [gateway, range],
    whileOpen: [cycle],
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
        covers: (fromDay, toDay) => available && isHeld(held, { fromDay, toDay }),
      };
    },
  });
  const renew = () => gateway.time.doubtAbsences(id);
  return {
    ...model,
    open() {
      renew();
      return model.open();
    },
    setRange: range.set,
    renew,
  };
}
