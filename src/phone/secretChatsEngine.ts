// Puts this phone's secret chats together. A large chunk, which is loaded when a server offers secret chats.
import { cancelMessageNotification } from '../account/notifications/notificationDisplay';
import { sdmTag } from '../account/notifications/notificationTags';
import type { OutboxFiles } from '../account/outboxFiles';
import { mobileSecretHttpPost } from '../account/secretHttp';
import type { Session } from '../account/session/session';
import type { Belated } from '../gateway/chats/belatedAlerts';
import type { Gateway } from '../gateway/gatewaySyncs';
import type { LimitsLines } from '../secretchat/limitsLines';
import type { LookedAt } from '../secretchat/lookedAt';
import { createSecretChats } from '../secretchat/subsystem';
import { createKeptVetoes } from '../secretchat/sync/keptVetoes';
import { secretDeviceOf, vaultOn } from '../secretchat/vault/deviceVault';
import { createStoreCell } from '../state/storeCell';
import type { PhoneHosts } from './hosts';
import type { SubsystemAlerts } from './news';
import { createSecretHomes } from './secretHomes';

export interface SecretChatsParts {
  readonly session: Pick<Session, 'get'>;
  readonly alerts: Pick<SubsystemAlerts, 'onSecretMessage' | 'hearsOfMissed' | 'onSendFailed'>;
  readonly limitsLines: LimitsLines;
  readonly lookedAt: LookedAt;
  readonly outbox: Pick<OutboxFiles, 'openPersistedSecretOutbox' | 'savePersistedSecretOutbox'>;
  readonly hosts: Pick<PhoneHosts, 'appState' | 'secureStore' | 'device'>;
}

export { vaultOn };

export function createSecretChatsEngine(gateway: Gateway, parts: SecretChatsParts) {
  const { session, alerts, limitsLines, lookedAt, outbox, hosts } = parts;
  const serverUrl = () => session.get().serverUrl;
  const { vault, setConfirm } = vaultOn(hosts.secureStore);
  const homes = createSecretHomes(hosts.secureStore);
  const tell = (peerId: string, sentAt: number, belated?: Belated) => {
    // Only a friend has a secret chat that could be opened.
    const friend = gateway.friends().find(({ userId }) => userId === peerId);
    if (friend) alerts.onSecretMessage(peerId, friend.displayName, sentAt, belated);
  };
  return createSecretChats(gateway, {
    vault,
    setConfirm,
    limitsLines,
    lookedAt,
    keepsKeys: true,
    device: secretDeviceOf(hosts.device),
    serverUrl,
    postTo: mobileSecretHttpPost,
    vetoes: createKeptVetoes(createStoreCell(hosts.secureStore, 'rozerivu.secretVetoes')),
    appState: hosts.appState,
    outbox: {
      // Called once for each account that signs in.
      load(userId) {
        void homes.note(userId, serverUrl());
        return outbox.openPersistedSecretOutbox({ userId, serverUrl: serverUrl() });
      },
      save: outbox.savePersistedSecretOutbox,
    },
    onIncoming: (peerId, { ts }) => tell(peerId, ts),
    onMissed(peerId, sentAt) {
      if (alerts.hearsOfMissed()) tell(peerId, sentAt, {});
    },
    onSendFailed: (reason) => alerts.onSendFailed(reason),
    onReadElsewhere: (peerId) => void cancelMessageNotification(sdmTag(peerId)),
  });
}
