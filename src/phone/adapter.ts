import type { OutboxFiles } from '../account/outboxFiles';
import type { Session } from '../account/session/session';
import type { GatewayAdapter, OutboxEntry } from '../gateway/contracts';
import { device } from '../platform/device';
import { JOIN_TOKEN, STUN_SERVERS, version } from '../vocabulary/config';
import { MEDIA_DIRECT_CLAIM, MOBILE_DRAWN_KINDS } from '../vocabulary/files/media';
import type { PhoneHosts } from './hosts';

interface AdapterParts extends Pick<PhoneHosts, 'appState' | 'ota'> {
  readonly session: Pick<Session, 'getSessionToken' | 'storeRotatedToken'>;
  readonly outbox: OutboxFiles;
  readonly onUpdateAvailable: () => void;
  readonly onOutboxDrop: (entries: readonly OutboxEntry[]) => void;
  readonly onChangeKept: () => void;
  readonly onChangeLost: () => void;
  readonly onChangeInDoubt: () => void;
}

/** Made for one server, so that a connection that is being closed never gets the token for the next server. */
export function createAdapter(serverUrl: string, parts: AdapterParts): GatewayAdapter {
  const { appState, ota, session, outbox } = parts;
  const { onUpdateAvailable, onOutboxDrop, onChangeKept, onChangeLost, onChangeInDoubt } = parts;
  return {
    getSessionToken: () => session.getSessionToken(serverUrl),
    onSessionToken: (token) => session.storeRotatedToken(token, serverUrl),
    getAppVersion: async () => `${version}-android`,
    getDeviceLabel: device.modelName,
    getAppBuild: () => (ota.embedded ? null : ota.updateId),
    mediaKinds: [...MOBILE_DRAWN_KINDS, MEDIA_DIRECT_CLAIM],
    drawsLongText: true,
    onUpdateAvailable,
    onOutboxDrop,
    onChangeKept,
    onChangeLost,
    onChangeInDoubt,
    joinToken: JOIN_TOKEN || undefined,
    stunServers: STUN_SERVERS,
    getPresence: () => (appState.current() === 'active' ? 'online' : 'background'),
    platform: 'android',
    outbox: {
      open: (userId) => outbox.openPersistedOutbox({ userId, serverUrl }),
      save: outbox.savePersistedOutbox,
    },
  };
}
