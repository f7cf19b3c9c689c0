import { communityFrames } from '../../gateway/community/frames';
import { connectionFrames } from '../../gateway/line/frames';
import type { Send } from '../../gateway/line/sentFrames';
import { createSynchroniser, type Handlers } from '../../gateway/synchroniser';
import { apiOf } from '../../state/store';
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import type { workPlaceSends } from '../sends';
import type { UsualWeek } from './usualWeek';
import type { WorkOffice } from './workDays';
import type { WorkLimit } from './workLimit';
import { workLocationFrames } from './workLocationFrames';
import { createWorkLocationState } from './workLocationState';
import type { WorkLocationWrite } from './workPlaces';

function createActions(send: Send<typeof workPlaceSends>) {
  return {
    requestWorkLocations: (communityId: string, fromDay: CalendarDay, toDay: CalendarDay) =>
      send({ type: 'work-locations-req', communityId, fromDay, toDay }),
    requestWorkOffices: (communityId: string) => send({ type: 'work-offices-req', communityId }),
    requestWorkPatterns: (communityId: string) => send({ type: 'work-patterns-req', communityId }),
    setWorkLocation: (communityId: string, write: WorkLocationWrite, nonce: string) =>
      send({ type: 'work-location-set', communityId, nonce, ...write }),
    setWorkOffice: (communityId: string, office: WorkOffice, nonce: string) =>
      send({ type: 'work-office-set', communityId, nonce, ...office }),
    deleteWorkOffice: (communityId: string, officeId: string, nonce: string) =>
      send({ type: 'work-office-delete', communityId, nonce, officeId }),
    setWorkLocationsEnabled: (communityId: string, enabled: boolean, nonce: string) =>
      send({ type: 'work-locations-policy-set', communityId, nonce, enabled }),
    /** Replaces the whole usual week; an empty list clears it. */
    setWorkPattern: (communityId: string, days: UsualWeek, nonce: string) =>
      send({ type: 'work-pattern-set', communityId, nonce, days }),
    setWorkLimit: (communityId: string, limit: WorkLimit | null, nonce: string) =>
      send({ type: 'work-limit-set', communityId, nonce, limit }),
  };
}

/** Where the people of the account's companies work. */
export function createWorkLocationSync({ send }: { readonly send: Send<typeof workPlaceSends> }) {
  const places = createWorkLocationState();
  const frames = { ...connectionFrames, ...communityFrames, ...workLocationFrames };
  const handlers: Handlers<typeof frames> = {
    ...places.handlers,
    'auth-ok': () => places.markStale(),
    'community-list'({ communities }) {
      const ids = new Set(communities.map(({ id }) => id));
      places.keep((id) => ids.has(id));
      for (const { id, workLocationsOff } of communities) if (workLocationsOff) places.hide(id);
    },
    'community-removed': ({ communityId }) => places.keep((id) => id !== communityId),
    'community-upsert'({ community }) {
      if (community.workLocationsOff) places.hide(community.id);
    },
    'community-member-delta': ({ communityId, removedIds }) => places.removeMembers(communityId, removedIds),
  };
  return createSynchroniser({
    api: apiOf(places.store, createActions(send), places.store.get),
    frames,
    handlers,
    reset: places.reset,
  });
}

export type WorkLocationApi = ReturnType<typeof createWorkLocationSync>['api'];
