// The loaded work locations of each company's members.

import type { ReadBy } from '../../gateway/readers';
import type { Handlers } from '../../gateway/synchroniser';
import { createStore, patch } from '../../state/store';
import type { DaySpan } from '../../vocabulary/dates/calendar';
import { pruneWhere, withKey, withoutKey } from '../../vocabulary/maps';
import { mergeDayRanges } from './heldDays';
import { normalizeWorkPattern, type UsualWeek } from './usualWeek';
import {
  clampDays,
  expandWorkLocationSpans,
  liveOffice,
  namesDeadOffice,
  replaceWorkLocationRange,
  type WorkLocationSpan,
  type WorkOffice,
  withoutDeadOffices,
  workLocationSpans,
} from './workDays';
import type { workLocationFrames } from './workLocationFrames';

type ByUser<T> = ReadonlyMap<string, readonly T[]>;

interface OfMembers<T> {
  /** By user id; members without any have no entry. */
  readonly byUser: ByUser<T>;
  /** Loaded before the connection broke, so possibly out of date. */
  readonly stale: boolean;
}

export interface HeldWorkLocations extends OfMembers<WorkLocationSpan> {
  /** The days for which everybody's marks are loaded. */
  readonly ranges: readonly DaySpan[];
}
type HeldWorkPatterns = OfMembers<UsualWeek[number]>;

type PerCommunity<T> = ReadonlyMap<string, T>;

export interface WorkLocationState {
  readonly workLocations: PerCommunity<HeldWorkLocations>;
  readonly workPatterns: PerCommunity<HeldWorkPatterns>;
  readonly workOffices: PerCommunity<readonly WorkOffice[]>;
  /** The nonces of the latest confirmed writes, oldest first. */
  readonly workLocationApplied: PerCommunity<readonly string[]>;
  readonly workOfficeApplied: PerCommunity<readonly string[]>;
  readonly workPatternApplied: PerCommunity<readonly string[]>;
}

const NONE: ReadonlyMap<string, never> = new Map<string, never>();
const EMPTY: WorkLocationState = {
  workLocations: NONE,
  workPatterns: NONE,
  workOffices: NONE,
  workLocationApplied: NONE,
  workOfficeApplied: NONE,
  workPatternApplied: NONE,
};
const FIELDS = Object.keys(EMPTY) as (keyof WorkLocationState)[];
/** More than a person has writes in progress at once. */
const WORK_LOCATION_NONCES_KEPT = 16;

/** Members without marks have no entry. */
const withMarks = <T>(byUser: ByUser<T>, userId: string, marks: readonly T[]): ByUser<T> =>
  marks.length > 0 ? withKey(byUser, userId, marks) : withoutKey(byUser, userId);

const mapMarks = <T>(byUser: ByUser<T>, change: (marks: readonly T[]) => readonly T[]): ByUser<T> =>
  [...byUser].reduce((next, [userId, marks]) => withMarks(next, userId, change(marks)), byUser);

type FrameOf<Type extends keyof typeof workLocationFrames> = ReadBy<(typeof workLocationFrames)[Type]>;

function answered(held: HeldWorkLocations | undefined, frame: FrameOf<'work-locations'>): HeldWorkLocations {
  const { fromDay, toDay, members } = frame;
  // Marks from before the connection broke are all dropped: any of them may have changed.
  const kept = held && !held.stale ? held : { ranges: [], byUser: NONE as ByUser<WorkLocationSpan> };
  const cleared = mapMarks(kept.byUser, (spans) => replaceWorkLocationRange(spans, fromDay, toDay, []));
  const byUser = members.reduce(
    (next, { userId, spans }) =>
      withMarks(next, userId, replaceWorkLocationRange(next.get(userId) ?? [], fromDay, toDay, spans)),
    cleared,
  );
  return { byUser, ranges: mergeDayRanges([...kept.ranges, { fromDay, toDay }]), stale: false };
}

/** An update counts only for loaded days: on others, the marks of all other members would be missing. */
function updated(held: HeldWorkLocations, frame: FrameOf<'work-location-update'>): HeldWorkLocations {
  const { userId, spans } = frame;
  const meeting = held.ranges.map((range) => clampDays(range, frame)).filter((range) => range !== null);
  if (meeting.length === 0) return held;
  const marks = meeting.reduce<readonly WorkLocationSpan[]>(
    (next, { fromDay, toDay }) => replaceWorkLocationRange(next, fromDay, toDay, spans),
    held.byUser.get(userId) ?? [],
  );
  const byUser = withMarks(held.byUser, userId, marks);
  return byUser === held.byUser ? held : { ...held, byUser };
}

export function createWorkLocationState() {
  const store = createStore<WorkLocationState>(EMPTY);
  const state = store.get;

  function change<F extends keyof WorkLocationState>(
    field: F,
    change: (all: WorkLocationState[F]) => WorkLocationState[F],
  ): void {
    patch(store, { [field]: change(state()[field]) } as Partial<WorkLocationState>);
  }

  /** Applies one change to several fields, whatever their type. */
  function changeEach(
    fields: readonly (keyof WorkLocationState)[],
    change: <T>(all: PerCommunity<T>) => PerCommunity<T>,
  ): void {
    const changed = fields.map((field) => [field, change<unknown>(state()[field])]);
    patch(store, Object.fromEntries(changed));
  }

  type Applied = 'workLocationApplied' | 'workOfficeApplied' | 'workPatternApplied';
  function confirm(field: Applied, communityId: string, nonce: string | undefined): void {
    if (!nonce) return;
    change(field, (all) => {
      const nonces = [...(all.get(communityId) ?? []), nonce].slice(-WORK_LOCATION_NONCES_KEPT);
      return withKey(all, communityId, nonces);
    });
  }

  const handlers: Handlers<typeof workLocationFrames> = {
    'work-locations'(frame) {
      const { communityId, offices } = frame;
      change('workLocations', (all) => withKey(all, communityId, answered(all.get(communityId), frame)));
      change('workOffices', (all) => withKey(all, communityId, offices));
    },
    'work-location-update'(frame) {
      const { communityId, appliedNonce } = frame;
      const held = state().workLocations.get(communityId);
      if (held) change('workLocations', (all) => withKey(all, communityId, updated(held, frame)));
      confirm('workLocationApplied', communityId, appliedNonce);
    },
    'work-patterns'({ communityId, members }) {
      const byUser = members.reduce<ByUser<UsualWeek[number]>>(
        (next, { userId, days }) => withMarks(next, userId, normalizeWorkPattern(days)),
        NONE,
      );
      change('workPatterns', (all) => withKey(all, communityId, { byUser, stale: false }));
    },
    'work-pattern-update'({ communityId, userId, days, appliedNonce }) {
      change('workPatterns', (all) => {
        const held = all.get(communityId);
        if (!held) return all;
        const byUser = withMarks(held.byUser, userId, normalizeWorkPattern(days));
        return byUser === held.byUser ? all : withKey(all, communityId, { ...held, byUser });
      });
      confirm('workPatternApplied', communityId, appliedNonce);
    },
    'work-offices'({ communityId, offices, appliedNonce }) {
      change('workOffices', (all) => withKey(all, communityId, offices));
      confirm('workOfficeApplied', communityId, appliedNonce);
      const live = new Set(offices.map((office) => office.id));
      forgetDeadOffices(communityId, live);
    },
  };

  function forgetDeadOffices(communityId: string, live: ReadonlySet<string>): void {
    const isDead = ({ location }: Pick<WorkLocationSpan, 'location'>) => namesDeadOffice(location, live);
    change('workPatterns', (all) => {
      const held = all.get(communityId);
      if (!held) return all;
      const byUser = mapMarks(held.byUser, (week) =>
        week.some(isDead)
          ? normalizeWorkPattern(week.map((e) => ({ ...e, location: liveOffice(e.location, live) })))
          : week,
      );
      return byUser === held.byUser ? all : withKey(all, communityId, { ...held, byUser });
    });
    change('workLocations', (all) => {
      const held = all.get(communityId);
      if (!held) return all;
      const byUser = mapMarks(held.byUser, (spans) =>
        spans.some(isDead)
          ? workLocationSpans(withoutDeadOffices(expandWorkLocationSpans(spans), live))
          : spans,
      );
      return byUser === held.byUser ? all : withKey(all, communityId, { ...held, byUser });
    });
  }

  return {
    store,
    handlers,

    markStale() {
      const stale = <T extends OfMembers<unknown>>(all: PerCommunity<T>): PerCommunity<T> =>
        [...all].reduce(
          (next, [id, held]) => (held.stale ? next : withKey(next, id, { ...held, stale: true })),
          all,
        );
      change('workLocations', stale);
      change('workPatterns', stale);
    },

    keep: (isKept: (communityId: string) => boolean) =>
      changeEach(FIELDS, (all) => pruneWhere(all, (_held, id) => !isKept(id))),

    /** The company has switched the feature off: marks are hidden from everybody. */
    hide: (communityId: string) =>
      changeEach(['workLocations', 'workPatterns'], (all) => withoutKey(all, communityId)),

    removeMembers(communityId: string, userIds: readonly string[]) {
      const without = <T extends OfMembers<unknown>>(all: PerCommunity<T>): PerCommunity<T> => {
        const held = all.get(communityId);
        const byUser = held && userIds.reduce(withoutKey, held.byUser);
        return held && byUser !== held.byUser ? withKey(all, communityId, { ...held, byUser }) : all;
      };
      change('workLocations', without);
      change('workPatterns', without);
    },

    reset: store.reset,
  };
}
