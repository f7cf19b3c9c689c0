import { createCalls } from '../calls/subsystem';
import type { Gateway } from '../gateway/gatewaySyncs';
import { createHub } from '../gateway/hub';
import type { Subsystem, Synchronisers } from '../gateway/subsystem';
import { createTime, type TimeHosts } from '../time/subsystem';

/** One line for each, in the order in which they hear frames. */
export const createSubsystems = (gateway: Gateway, alerts: TimeHosts = {}) => ({
  calls: createCalls(gateway),
  time: createTime(gateway, alerts),
});

type Subsystems = ReturnType<typeof createSubsystems>;

type All<T> = (T extends unknown ? (each: T) => void : never) extends (all: infer Joined) => void
  ? Joined
  : never;

/** All that the app knows of the account, by area: those of the gateway itself, and those of the subsystems. */
export function joinAreas(gateway: Gateway, subsystems: Subsystems = createSubsystems(gateway)) {
  const each: readonly Subsystem[] = Object.values(subsystems);
  const synchronisers: Synchronisers = Object.assign({}, ...each.map((one) => one.synchronisers));
  return createHub({
    ...gateway.syncs,
    ...(synchronisers as All<Subsystems[keyof Subsystems]['synchronisers']>),
  });
}

export type Areas = ReturnType<typeof joinAreas>;
export type AreaApis = Areas['apis'];
