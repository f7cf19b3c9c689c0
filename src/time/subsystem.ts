import type { Gateway } from '../gateway/gatewaySyncs';
import type { Subsystem } from '../gateway/subsystem';
import { type ClearMarks, createClearMarks } from './places/clearMarks';
import { createWorkLocationSync } from './places/workLocationSync';
import { timeSends, workPlaceSends } from './sends';
import { createTimeSync, type TimeSyncOptions } from './timeSync';

type TimeHosts = Pick<TimeSyncOptions, 'onTimeNotice'>;

export function createTime(gateway: Gateway, hosts: TimeHosts = {}) {
  const { sender, clock, syncs } = gateway;
  const people = {
    rosterOf: (communityId: string) => syncs.communities.api.rosters.get(communityId),
    requestRoster: (communityId: string) => syncs.communities.api.requestRoster(communityId),
  };
  const workPlaces = createWorkLocationSync({ send: sender(workPlaceSends) });
  const clearMarks = createClearMarks(
    {
      get workPlaces() {
        return workPlaces.api;
      },
      communities: syncs.communities.api,
      subscribe: workPlaces.subscribe,
    },
    clock,
  );
  return {
    synchronisers: {
      time: createTimeSync({ ...hosts, send: sender(timeSends), clock, ...people }),
      workPlaces,
    },
    clearMarks,
    forget: clearMarks.reset,
  } satisfies Subsystem & { readonly clearMarks: ClearMarks };
}
