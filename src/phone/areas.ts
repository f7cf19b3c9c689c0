import { type CallHosts, createCalls } from '../calls/subsystem';
import type { Gateway } from '../gateway/gatewaySyncs';
import { createHub } from '../gateway/hub';
import { createTime, type TimeHosts } from '../time/subsystem';

export type AreaHosts = CallHosts & TimeHosts;

/** All that the app knows of the account, by area: the gateway's own ones, and one line for each subsystem. */
export const joinAreas = (gateway: Gateway, hosts: AreaHosts = {}) =>
  createHub({
    ...gateway.syncs,
    ...createCalls(gateway, hosts).synchronisers,
    ...createTime(gateway, hosts).synchronisers,
  });

export type AreaApis = ReturnType<typeof joinAreas>['apis'];
