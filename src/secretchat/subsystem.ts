import { isSecretDmFrame } from '../gateway/chats/dmSync';
import type { ServerFeatures } from '../gateway/contracts';
import type { Gateway } from '../gateway/gatewaySyncs';
import type { Subsystem } from '../gateway/subsystem';
import { createSynchroniser, type Handlers } from '../gateway/synchroniser';
import type { AppState } from '../platform/appState';
import { derived } from '../state/live';
import type { Readable } from '../state/store';
import {
  identityFrames,
  identityOffers,
  type SecretFrame,
  secretFrames,
  threadFrames,
  threadOffers,
} from './frames';
import { SecretDmController, type SecretDmHosts } from './messages/controller';
import { secretSends } from './sends';
import { SecretSyncController } from './sync/controller';
import { SyncCore, type SyncParts } from './sync/syncCore';

export interface SecretChatsHosts extends SecretDmHosts, Omit<SyncParts, 'send' | 'clock'> {
  readonly appState: Pick<AppState, 'onChange'>;
  /**
   * Whether keys outlast the app on this device. If not, there are no secret chats, as they would be lost at its end.
   */
  readonly keepsKeys: boolean;
}

/** The state and its controller, as one object that is new whenever the state is. */
function apiOf<Controller extends Readable<object>>(controller: Controller) {
  type State = ReturnType<Controller['get']>;
  const withState = derived((state: State) => ({ state, controller }));
  return { get: () => withState(controller.get() as State), subscribe: controller.subscribe };
}

/** Message frames that concern every thread; all others are taken only when they belong to a secret thread. */
const SHARED = new Set([
  'auth-ok',
  'features-update',
  'conversation-list',
  'dm-rejected',
  'dm-deleted',
  'dm-reaction',
  'dm-pinned',
]);

export function createSecretChats(
  { sender, clock }: Pick<Gateway, 'sender' | 'clock'>,
  hosts: SecretChatsHosts,
) {
  const core = new SyncCore({ ...hosts, send: sender(secretSends), clock });
  const identity = new SecretSyncController(core, hosts.appState);
  const messages = new SecretDmController(core, identity, hosts);

  const { keepsKeys } = hosts;
  const hasSecrets = (features: ServerFeatures) => keepsKeys && features.secretChats === true;

  const hears = (type: string) => [type, (frame: unknown) => identity.handle(frame as SecretFrame)] as const;
  const syncHandlers: Handlers<typeof identityFrames> = {
    ...Object.fromEntries(Object.keys(secretFrames).map(hears)),
    'auth-ok': ({ self, sessionId = null, secretNonce: nonce = null, features }) =>
      identity.signedIn({
        userId: self.id,
        sessionId,
        nonce,
        enabled: hasSecrets(features),
        v2: features.secretV2 === true,
      }),
    'features-update': ({ features, secretNonce: nonce = null }) =>
      identity.featuresChanged({
        nonce,
        enabled: hasSecrets(features),
        v2: features.secretV2 === true,
      }),
  };

  const hasMessages = (features: ServerFeatures) => hasSecrets(features) && features.secretText === true;
  const threadHandlers: Handlers<typeof threadFrames> = {
    'auth-ok': ({ self, features }) => messages.signedIn(self.id, hasMessages(features)),
    'features-update'({ features, secretThreads }) {
      if (secretThreads) messages.threads.listed(secretThreads);
      messages.featuresChanged(hasMessages(features));
    },
    'conversation-list': ({ secretThreads }) => secretThreads && messages.threads.listed(secretThreads),
    'dm-rejected': ({ clientNonce, reason }) => messages.sending.rejected(clientNonce, reason),
    'dm-deleted': ({ messageId }) => messages.threads.deleted(messageId),
    'dm-reaction': (frame) => messages.threads.reacted({ type: 'dm-reaction', ...frame }),
    'dm-pinned': (frame) => messages.threads.pinned({ type: 'dm-pinned', ...frame }),
    dm: ({ message }) => messages.threads.arrived(message),
    'dm-history': (frame) => messages.heardPage({ type: 'dm-history', ...frame }),
    'dm-edited'(frame) {
      const { messageId, editedAt, envelope } = frame as typeof frame & { readonly envelope?: unknown };
      messages.threads.edited(messageId, editedAt, envelope);
    },
    'dm-typing': ({ fromUserId, isTyping }) => messages.threads.friendTypes(fromUserId, isTyping),
    'dm-receipt': (frame) => messages.threads.receipt({ type: 'dm-receipt', ...frame }),
    'read-elsewhere': (frame) => messages.threads.readElsewhere({ type: 'read-elsewhere', ...frame }),
  };

  return {
    synchronisers: {
      secretIdentity: createSynchroniser({
        api: apiOf(identity),
        frames: identityFrames,
        handlers: syncHandlers,
        hello: () => (keepsKeys ? identityOffers : {}),
        reset: () => identity.reset(),
        dispose: () => identity.dispose(),
      }),
      secretDms: createSynchroniser({
        api: apiOf(messages),
        frames: threadFrames,
        handlers: threadHandlers,
        isMeant: (frame) => SHARED.has(frame.type) || isSecretDmFrame(frame),
        hello: () => (keepsKeys ? threadOffers : {}),
        reset: () => messages.reset(),
        dispose: () => messages.dispose(),
      }),
    },
    isAtWork: () => identity.isAtWork,
  } satisfies Subsystem;
}

export type SecretChats = ReturnType<typeof createSecretChats>;
