// The secret chats as this phone has them. Their line in subsystems.ts comes with their screens: whoever offers them
// to the server is written to by friends.
import { cancelMessageNotification } from '../account/notices/notifications';
import { sdmTag } from '../account/notices/notificationTags';
import type { OutboxFiles } from '../account/outboxFiles';
import { mobileSecretHttpPost } from '../account/secretHttp';
import type { Session } from '../account/session/session';
import type { Gateway } from '../gateway/gatewaySyncs';
import type { Subsystem } from '../gateway/subsystem';
import { type SecureStore, secureStoreLasts } from '../platform/secureStore';
import { holdSecretLink } from '../secretchat/heldLink';
import { createSecretChats } from '../secretchat/subsystem';
import { createKeptVetoes } from '../secretchat/sync/keptVetoes';
import {
  learnSecretDevice,
  mobileSecretDevice,
  mobileSecretHost,
  noteSecretSignUp,
} from '../secretchat/vault/phoneHost';
import { createStoreCell } from '../state/storeCell';
import type { PhoneHosts } from './hosts';
import type { SubsystemAlerts } from './news';

interface SecretChatsParts {
  readonly session: Pick<Session, 'get' | 'takeArrival'>;
  readonly alerts: Pick<SubsystemAlerts, 'onSecretMessage'>;
  readonly outbox: Pick<OutboxFiles, 'openPersistedSecretOutbox' | 'savePersistedSecretOutbox'>;
  readonly hosts: Pick<PhoneHosts, 'appState'> & { readonly secureStore: SecureStore };
}

export function createPhoneSecretChats(gateway: Gateway, parts: SecretChatsParts) {
  const { session, alerts, outbox, hosts } = parts;
  const serverUrl = () => session.get().serverUrl;
  const nameOf = (userId: string) =>
    gateway.friendsRef.current.find((friend) => friend.userId === userId)?.displayName ?? 'Friend';
  void learnSecretDevice();
  const chats = createSecretChats(gateway, {
    host: mobileSecretHost,
    keepsKeys: secureStoreLasts,
    device: mobileSecretDevice,
    serverUrl,
    postTo: mobileSecretHttpPost,
    vetoes: createKeptVetoes(createStoreCell(hosts.secureStore, 'rozerivu.secretVetoes')),
    appState: hosts.appState,
    outbox: {
      load: (userId) => outbox.openPersistedSecretOutbox({ userId, serverUrl: serverUrl() }),
      save: outbox.savePersistedSecretOutbox,
    },
    onIncoming: (peerId) => alerts.onSecretMessage(peerId, nameOf(peerId)),
    onReadElsewhere: (peerId) => void cancelMessageNotification(sdmTag(peerId)),
  });
  return {
    ...chats,
    /** Whoever has just signed up here needs no other device's word, and a scanned link may bring it along. */
    restore() {
      const arrival = session.takeArrival();
      if (arrival?.isNewAccount) noteSecretSignUp(arrival.userId);
      if (arrival?.secretLink) holdSecretLink(arrival.secretLink);
    },
  } satisfies Subsystem;
}
