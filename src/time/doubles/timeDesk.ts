import { NO_FEATURES, type ServerFeatures } from '../../gateway/line/features';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import { derived } from '../../state/live';
import { Signal } from '../../state/signal';
import { subscribeToAll } from '../../state/subscribeToAll';
import type { Community, CommunityMember } from '../../vocabulary/community/communities';
import { PERM } from '../../vocabulary/community/permissions';
import { createWorkLocationSync } from '../places/workLocationSync';
import type { TimeGateway } from '../timeGateway';
import { createTimeSync } from '../timeSync';

type TestFrame = { readonly type: string } & Readonly<Record<string, unknown>>;

export const company: Community = {
  id: 'c',
  name: 'Company',
  kind: 'company',
  ownerId: 'boss',
  channels: [],
  roles: [{ id: 'lead', name: 'Lead', rank: 5, permissions: 0 }],
  myPerms: { community: PERM.VIEW, channels: new Map() },
};

export const member = (userId: string, fields: Partial<CommunityMember> = {}): CommunityMember => ({
  userId,
  displayName: userId,
  discriminator: '0001',
  status: 'online',
  lastSeen: null,
  customStatus: null,
  roleIds: [],
  ...fields,
});

interface DeskFields {
  /** Null once the member has left the company. */
  community: Community | null;
  authed: boolean;
  features: ServerFeatures;
  perms: number;
  roster: readonly CommunityMember[] | null;
}

/** An account as the models of the time screens see it; the test plays the server. */
export function createTimeDesk(fields: Partial<DeskFields> = {}, clock: FakeClock = createFakeClock()) {
  const sent: TestFrame[] = [];
  const signal = new Signal();
  const claims = new Map<string, (error: string) => void>();
  const told: string[] = [];
  const send = (frame: object) => sent.push(frame as TestFrame) > 0;
  const time = createTimeSync({
    clock,
    rosterOf: () => undefined,
    requestRoster() {},
    send,
  });
  const workPlaces = createWorkLocationSync({ send });
  const given: DeskFields = {
    community: company,
    authed: true,
    features: NO_FEATURES,
    perms: PERM.VIEW,
    roster: [member('ann'), member('boss')],
    ...fields,
  };
  const communityMap = derived((community: Community | null) => new Map(community ? [['c', community]] : []));
  const permsMap = derived((perms: number) => new Map([['c', { community: perms, channels: new Map() }]]));
  const rosterMap = derived(
    (roster: DeskFields['roster']) =>
      new Map(roster ? [['c', new Map(roster.map((one) => [one.userId, one]))]] : []),
  );
  const gateway: TimeGateway = {
    get time() {
      return time.api;
    },
    get workPlaces() {
      return workPlaces.api;
    },
    communities: {
      get all() {
        return communityMap(given.community);
      },
      get perms() {
        return permsMap(given.perms);
      },
      get rosters() {
        return rosterMap(given.roster);
      },
      requestRoster: (communityId) => void sent.push({ type: 'community-roster-req', communityId }),
      claimError(type, ref, handler) {
        const key = `${type}|${ref ?? ''}`;
        claims.set(key, handler);
        return () => {
          if (claims.get(key) === handler) claims.delete(key);
        };
      },
      tellError: (error) => void told.push(error),
    },
    get features() {
      return given.features;
    },
    get authed() {
      return given.authed;
    },
    subscribe: subscribeToAll(signal, time, workPlaces),
  };

  const take = (type: string, frame: object) => {
    const sync = time.frames[type] ? time : workPlaces;
    const read = sync.frames[type]?.({ type, communityId: 'c', ...frame });
    if (!read) throw new Error(`The ${type} frame can't be read`);
    sync.handle({ type, ...read });
  };
  const set = (next: Partial<DeskFields>) => {
    Object.assign(given, next);
    signal.changed();
  };

  return {
    clock,
    gateway,
    /** The frames sent since the last call. */
    sent: () => sent.splice(0),
    /** The errors shown over the screen since the last call. */
    told: () => told.splice(0),
    /** The types of the frames sent since the last call. */
    asked: () => sent.splice(0).map((frame) => frame.type),
    take,
    set,
    refuse(type: string, error: string, ref = '') {
      const claim = claims.get(`${type}|${ref}`);
      claims.delete(`${type}|${ref}`);
      claim?.(error);
    },
    reconnect() {
      set({ authed: false });
      for (const sync of [time, workPlaces]) sync.handle({ type: 'auth-ok' });
      set({ authed: true });
    },
  };
}

export type TimeDesk = ReturnType<typeof createTimeDesk>;
