import type { Gateway } from '../gateway/gatewaySyncs';
import { type Subsystem, supply } from '../gateway/subsystem';
import { createWorkLocationSync } from './places/workLocationSync';
import { createTimeSync, type TimeSyncOptions } from './timeSync';

export type TimeHosts = Pick<TimeSyncOptions, 'onTimeNotice'>;

export function createTime(gateway: Gateway, hosts: TimeHosts = {}) {
  const { send, clock, syncs } = gateway;
  const rosterOf = (communityId: string) => syncs.communities.api.communityRosters.get(communityId);
  return {
    synchronisers: {
      time: createTimeSync(supply(hosts, { send, clock, rosterOf })),
      workPlaces: createWorkLocationSync({ send }),
    },
  } satisfies Subsystem;
}
