import type { Gateway } from '../gateway/gatewaySyncs';
import { type Subsystem, supply } from '../gateway/subsystem';
import { type CallInvitesOptions, createCallInvites } from './callInvites';

export type CallHosts = Omit<CallInvitesOptions, 'send' | 'selfIdRef'>;

export function createCalls({ send, selfIdRef }: Gateway, hosts: CallHosts = {}) {
  return {
    synchronisers: { calls: createCallInvites(supply(hosts, { send, selfIdRef })) },
  } satisfies Subsystem;
}
