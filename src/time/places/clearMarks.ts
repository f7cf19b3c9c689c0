// Clears all work locations that a member has marked in a company that has switched them off, in stretches short enough
// for one write each.
import type { Clock } from '../../platform/clock';
import { randomUuid } from '../../platform/crypto/random';
import { createStore, patch, type Readable } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import {
  type CalendarDay,
  calendarDayFromDayNumber,
  DAY_MS,
  type DaySpan,
  earlierDay,
  shiftDay,
} from '../../vocabulary/dates/calendar';
import { MAX_WORK_LOCATION_SET_DAYS, SCHEDULE_HORIZON_DEFAULT_DAYS } from '../../vocabulary/limits';
import { createInFlight, type PressGateway, type PressType } from '../inFlight';
import { workLocationWindow } from './workDays';
import type { WorkLocationApi } from './workLocationSync';

export const WORK_PAUSED_TEXT =
  'Switched off in this company. Anything you marked is kept, hidden, until it is switched back on.';
export const CLEAR_MARKS_CONFIRM = {
  title: 'Clear where you work?',
  body: 'Every day you marked — home, an office or somewhere else — is removed, and so is your usual week. Nobody else is affected.',
  confirm: 'Clear my marks',
  cancel: 'Keep them',
} as const;

interface Progress {
  /** Stretches cleared so far. */
  readonly done: number;
  readonly of: number;
}

interface ClearedMarks {
  /** The company whose marks are being cleared, or were last. */
  readonly communityId: string | null;
  readonly busy: boolean;
  readonly cleared: boolean;
  /** Why clearing stopped, and how far it got. */
  readonly error: string | null;
}

function clearChunks({ fromDay, toDay }: DaySpan): DaySpan[] {
  const chunks: DaySpan[] = [];
  for (let from: CalendarDay = fromDay; from <= toDay; from = shiftDay(from, MAX_WORK_LOCATION_SET_DAYS))
    chunks.push({ fromDay: from, toDay: earlierDay(shiftDay(from, MAX_WORK_LOCATION_SET_DAYS - 1), toDay) });
  return chunks;
}

function clearRefusalText(error: string, progress?: Progress): string {
  if (!progress || progress.done === 0) return error;
  const { done, of } = progress;
  return done >= of
    ? `${error} Your marks are cleared, but your usual week is not — press again to finish.`
    : `${error} Part of your marks are cleared (${done} of ${of} stretches) — press again to finish.`;
}

/** Clearing in progress. By the server's clock, the first or the last day may be out of range; it is then left out. */
interface Run {
  readonly communityId: string;
  readonly withUsualWeek: boolean;
  readonly stretches: readonly DaySpan[];
  readonly step: number;
  readonly shortened: { readonly start?: true; readonly end?: true };
}

/** The run without its first or last day, if the server refused that one; null for any other refusal. */
function shortenedBy(error: string, run: Run): Run | null {
  const { stretches, step, shortened } = run;
  const stretch = stretches[step];
  if (!stretch) return null;
  const without = (next: DaySpan, end: Run['shortened']): Run => ({
    ...run,
    shortened: { ...shortened, ...end },
    // A stretch of only that day is finished.
    stretches: next.fromDay <= next.toDay ? stretches.with(step, next) : stretches.toSpliced(step, 1),
  });
  if (step === 0 && !shortened.start && error.includes('last week'))
    return without({ ...stretch, fromDay: shiftDay(stretch.fromDay, 1) }, { start: true });
  if (step === stretches.length - 1 && !shortened.end && error.includes('further ahead'))
    return without({ ...stretch, toDay: shiftDay(stretch.toDay, -1) }, { end: true });
  return null;
}

export interface ClearMarks extends Readable<ClearedMarks> {
  /** Ignored while marks are being cleared. */
  begin(community: Pick<Community, 'id' | 'scheduleHorizonDays'>, withUsualWeek?: boolean): void;
  /** For a change of account: the next one must not see this one's progress. */
  reset(): void;
}

interface ClearGateway extends PressGateway {
  readonly workPlaces: WorkLocationApi;
}

export function createClearMarks(gateway: ClearGateway, clock: Clock): ClearMarks {
  const AT_REST: ClearedMarks = { communityId: null, busy: false, cleared: false, error: null };
  const store = createStore(AT_REST);
  let run: Run | null = null;
  const flight = createInFlight(gateway, clock);

  function end(outcome: Partial<ClearedMarks>): void {
    run = null;
    patch(store, { busy: false, ...outcome });
  }

  function stopped(error: string): void {
    if (!run) return;
    const shorter = shortenedBy(error, run);
    if (shorter) {
      go(shorter);
      return;
    }
    const { step, stretches } = run;
    end({ error: clearRefusalText(error, { done: Math.min(step, stretches.length), of: stretches.length }) });
  }

  /** The nonces of confirmed writes, of marks and of usual weeks. */
  const applied = (communityId: string) => {
    const { workLocationApplied, workPatternApplied } = gateway.workPlaces;
    return [workLocationApplied, workPatternApplied].flatMap((all) => all.get(communityId) ?? []);
  };

  function write(type: PressType, current: Run, send: (nonce: string) => void): void {
    const nonce = randomUuid();
    flight.press({
      type,
      ref: nonce,
      send: () => send(nonce),
      hasLanded: () => applied(current.communityId).includes(nonce),
      // A write that lands after the run has stopped is repeated by the next run.
      onLanded: () => run && go({ ...current, step: current.step + 1 }),
      onFailed: stopped,
    });
  }

  function go(next: Run): void {
    run = next;
    const { communityId, stretches, step, withUsualWeek } = next;
    const stretch = stretches[step];
    if (stretch) {
      const marks = { ...stretch, part: 'day', location: null } as const;
      write('work-location-set', next, (nonce) =>
        gateway.workPlaces.setWorkLocation(communityId, marks, nonce),
      );
    } else if (step === stretches.length && withUsualWeek) {
      write('work-pattern-set', next, (nonce) => gateway.workPlaces.setWorkPattern(communityId, [], nonce));
    } else end({ cleared: true });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    begin(community, withUsualWeek = false) {
      if (run) return;
      const today = calendarDayFromDayNumber(Math.floor(clock.now() / DAY_MS));
      const range = workLocationWindow(
        today,
        community.scheduleHorizonDays ?? SCHEDULE_HORIZON_DEFAULT_DAYS,
        1,
      );
      patch(store, { communityId: community.id, busy: true, cleared: false, error: null });
      const stretches = clearChunks(range);
      go({ communityId: community.id, withUsualWeek, stretches, step: 0, shortened: {} });
    },
    reset() {
      flight.reset();
      end(AT_REST);
    },
  };
}
