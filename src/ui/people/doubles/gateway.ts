import type { Frame } from '../../../gateway/contracts';
import { createOpenLine } from '../../../gateway/doubles/openLine';
import { createFriendSync } from '../../../gateway/people/friendSync';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { systemClock } from '../../../platform/clock';
import { subscribeToAll } from '../../../state/subscribeToAll';
import type { Friend, RequestEntry } from '../../../vocabulary/people/people';

type Lists = Partial<Record<'incoming' | 'outgoing' | 'blocked', readonly RequestEntry[]>> & {
  readonly friends?: readonly Friend[];
};

export const entry = (userId: string, displayName: string, number = '0001'): RequestEntry => ({
  userId,
  displayName,
  username: `${displayName}#${number}`,
});

export const friend = (userId: string, displayName: string, more: Partial<Friend> = {}): Friend => ({
  ...entry(userId, displayName),
  status: 'offline',
  lastSeen: null,
  mobile: false,
  customStatus: null,
  ...more,
});

/** What the screens read from the gateway besides the lists of friends. */
interface Others {
  readonly authed?: boolean;
  readonly presenceLive?: boolean;
  readonly dms?: Pick<MobileGateway['dms'], 'unread' | 'mentionUnread'>;
  readonly calls?: Pick<MobileGateway['calls'], 'dmCalls'>;
}

/** A gateway with the real friend lists, fed by frames from the test. `others` replaces its other parts. */
export function createPeopleGateway(others: Others = {}) {
  const { sent, send, pendingChanges, hear } = createOpenLine(systemClock);
  const sync = createFriendSync({ send, pendingChanges });
  const gateway = {
    authed: true,
    presenceLive: true,
    dms: { unread: new Map(), mentionUnread: new Map() },
    calls: { dmCalls: new Map() },
    subscribe: subscribeToAll(sync, pendingChanges),
    pendingChanges: pendingChanges.of,
    ...others,
    get people() {
      return sync.api;
    },
  };
  return {
    gateway: gateway as unknown as MobileGateway,
    sent,
    hear,
    deliver: (frame: Frame) => sync.handle(frame),
    deliverLists: ({ friends = [], incoming = [], outgoing = [], blocked = [] }: Lists) =>
      sync.handle({ type: 'friend-list', friends, incoming, outgoing, blocked }),
  };
}
