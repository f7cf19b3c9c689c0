import type { OutboxFiles } from '../account/outboxFiles';
import type { Session } from '../account/session/session';
import * as ringer from '../calls/callNotify';
import { createCalls } from '../calls/subsystem';
import type { Gateway } from '../gateway/gatewaySyncs';
import { createHub } from '../gateway/hub';
import type { GatewayConnection } from '../gateway/line/connection';
import type { Subsystem, Synchronisers } from '../gateway/subsystem';
import { createMedia } from '../media/subsystem';
import type { DeviceKeyHost } from '../media/types';
import { dialogs } from '../platform/screen/dialogs';
import type { Readable } from '../state/store';
import type { DraftStore } from '../state/stores/drafts';
import type { NoticeBoard } from '../state/stores/transientNotice';
import { createTime } from '../time/subsystem';
import type { AppPrefs } from '../vocabulary/prefs';
import type { PhoneHosts } from './hosts';
import type { SubsystemAlerts } from './news';
import { createPhoneSecretChats } from './secretChats';

/** What a subsystem can be made with. */
interface SubsystemParts {
  /** The account's people and conversations, and the way to the server. */
  readonly gateway: Gateway;
  /** How the person is told of what happens. */
  readonly alerts: SubsystemAlerts;
  readonly notices: Pick<NoticeBoard, 'showNotice' | 'dismiss'>;
  readonly prefs: Readable<AppPrefs>;
  readonly drafts: DraftStore;
  readonly deviceKeys: DeviceKeyHost;
  readonly session: Pick<Session, 'get' | 'subscribe' | 'takeArrival'>;
  readonly hosts: PhoneHosts;
  readonly outbox: OutboxFiles;
  /** The connection is made last, so call this only when it is needed. */
  connection(): GatewayConnection;
}

/** One line for each subsystem, in the order in which they receive frames. */
export const createSubsystems = ({
  gateway,
  alerts,
  notices,
  prefs,
  drafts,
  deviceKeys,
  session,
  hosts,
  outbox,
  connection,
}: SubsystemParts) => {
  const both = { ...hosts, prefs, notices, connection };
  const media = createMedia(gateway, {
    ...both,
    ...alerts,
    drafts,
    deviceKeys,
    serverUrl: () => session.get().serverUrl,
  });
  const { serviceOwner } = media;
  return {
    media,
    calls: createCalls(gateway, {
      ...both,
      session,
      dialogs,
      ringer,
      serviceOwner,
      onMissedCall: alerts.onMissedCall,
    }),
    time: createTime(gateway, alerts),
    secretChats: createPhoneSecretChats(gateway, { session, alerts, outbox, hosts }),
  };
};

type Subsystems = ReturnType<typeof createSubsystems>;

type All<T> = (T extends unknown ? (each: T) => void : never) extends (all: infer Joined) => void
  ? Joined
  : never;

/** All areas of the account: those of the gateway itself, and those of the subsystems. */
export function joinAreas(gateway: Gateway, subsystems: Subsystems) {
  const each: readonly Subsystem[] = Object.values(subsystems);
  const synchronisers: Synchronisers = Object.assign({}, ...each.map((one) => one.synchronisers));
  return createHub({
    ...gateway.syncs,
    ...(synchronisers as All<Subsystems[keyof Subsystems]['synchronisers']>),
  });
}

export type Areas = ReturnType<typeof joinAreas>;
export type AreaApis = Areas['apis'];
