import type { Cancel, Clock } from '../../platform/clock';
import { attempt } from '../../platform/faults';
import { log } from '../../platform/log';
import type { SocketOpener } from '../../platform/network/socket';
import { arrival } from '../../state/batchedUpdates';
import { batch } from '../../state/signal';
import { apiOf, createStore, patch, type Readable } from '../../state/store';
import type { SelfUser } from '../../vocabulary/people/people';
import type {
  ConnectionSyncs,
  Frame,
  GatewayAdapter,
  GatewayChannel,
  IceServer,
  OnGatewayAuth,
  OutboxEntry,
  ServerFeatures,
  SignOutReason,
} from '../contracts';
import { GatewayClient } from './client';
import { keepFeatures, NO_FEATURES } from './features';
import type { ConnectionFrame, ConnectionFrames } from './frames';
import { connectionSends } from './sends';

/** How long presence still counts as current after the connection is lost. */
const PRESENCE_LIVE_GRACE_MS = 3000;

interface ConnectionInputs {
  /** What the phone supplies to the connections with this server. */
  readonly adapterFor: (serverUrl: string) => GatewayAdapter;
  readonly syncs: ConnectionSyncs;
  readonly onAuth: OnGatewayAuth;
}

interface ConnectionHost {
  readonly clock: Clock;
  readonly openSocket: SocketOpener;
}

/** The frames that still count after the server has ended the session. */
const SIGNED_OUT_TYPES: ReadonlySet<string> = new Set([
  'auth-ok',
  'auth-failed',
  'rejected',
  'update-available',
]);

interface ConnectionState {
  readonly features: ServerFeatures;
  readonly authed: boolean;
  readonly presenceLive: boolean;
  /** Set while the server refuses this version of the app. */
  readonly updateRequired: { readonly minVersion: string } | null;
}

export interface GatewayConnection extends ConnectionState {
  getIceServers(): readonly IceServer[];
  getSessionId(): string | null;
  /** True while the server has not confirmed some change by the person. */
  holdsChanges(): boolean;
  /** Checks whether the server still answers, and reconnects if not. */
  verifyLiveness(): void;
  /** To be called when the device may have another network, such as when the app comes to the foreground. */
  networkReturned(): void;
}

export interface GatewayConnectionEngine extends Readable<GatewayConnection> {
  readonly api: GatewayConnection;
  /** Builds a new client when the address or the account epoch differs from the current one's. */
  connect(serverUrl: string | null, authEpoch: number): void;
  dispose(): void;
}

/** One gateway client and what is known of it, until it is torn down. */
interface Build {
  readonly client: GatewayClient;
  readonly adapter: GatewayAdapter;
  /** Rises with each socket, so that a slow hello never goes out on the next one. */
  opening: number;
  /** Whether the last hello named a session. */
  hasSession?: boolean;
  signedOutByServer: boolean;
  /** Set once the saved outbox was asked for; cleared when it could not be read. */
  outboxOpened: boolean;
}

function signOutReasonFor(rejection: string): SignOutReason | null {
  if (rejection === 'session-expired') return 'expired';
  return rejection.startsWith('session-') ? 'revoked' : null;
}

/** The result of one of the adapter's methods; undefined, and so left out of the hello, when it fails. */
async function readOr(read: () => unknown): Promise<unknown> {
  try {
    return (await read()) || undefined;
  } catch {
    return undefined;
  }
}

async function buildHello(adapter: GatewayAdapter, syncs: ConnectionSyncs): Promise<Frame> {
  const appVersion = await readOr(() => adapter.getAppVersion?.());
  const sessionToken = await readOr(() => adapter.getSessionToken());
  const deviceLabel = await readOr(() => adapter.getDeviceLabel?.());
  const appBuild = await readOr(() => adapter.getAppBuild?.());
  const presence = await readOr(() => adapter.getPresence?.());
  return {
    type: 'hello',
    token: adapter.joinToken || undefined,
    appVersion,
    appBuild,
    mediaKinds: adapter.mediaKinds,
    sessionToken,
    deviceLabel,
    presence,
    platform: adapter.platform,
    rotateTokens: adapter.onSessionToken ? true : undefined,
    longText: adapter.drawsLongText ? true : undefined,
    ...syncs.hello(),
  };
}

/**
 * Owns the gateway client: says hello, handles the frames of authentication itself and hands all others to
 * the synchronisers in their order.
 */
export function createGatewayConnection(
  channel: GatewayChannel,
  { adapterFor, syncs, onAuth }: ConnectionInputs,
  { clock, openSocket }: ConnectionHost,
): GatewayConnectionEngine {
  const store = createStore<ConnectionState>({
    features: NO_FEATURES,
    authed: false,
    presenceLive: false,
    updateRequired: null,
  });
  const send = channel.sender(connectionSends);
  let build: Build | null = null;
  let target: { readonly serverUrl: string | null; readonly authEpoch: number } | null = null;
  let sessionId: string | null = null;
  let turnServers: readonly IceServer[] = [];
  let stopTurnTimer: Cancel | null = null;
  let stopPresenceGrace: Cancel | null = null;

  function setAuthed(authed: boolean): void {
    if (authed === store.get().authed) return;
    stopPresenceGrace?.();
    stopPresenceGrace = authed
      ? null
      : clock.setTimer(PRESENCE_LIVE_GRACE_MS, () => patch(store, { presenceLive: false }));
    patch(store, authed ? { authed, presenceLive: true } : { authed });
  }

  function forgetAccount(): void {
    setAuthed(false);
    channel.selfId = null;
    sessionId = null;
    patch(store, { features: NO_FEATURES });
  }

  function tearDown(): void {
    stopTurnTimer?.();
    stopTurnTimer = null;
    const ended = build;
    build = null;
    channel.client = null;
    ended?.client.close();
  }

  function start(serverUrl: string): void {
    const adapter = adapterFor(serverUrl);
    const { outbox, onChangeKept, onChangeLost, onChangeInDoubt } = adapter;
    const client = new GatewayClient({
      url: serverUrl,
      clock,
      openSocket,
      sentFrames: channel.sentFrames,
      pendingChanges: channel.pendingChanges,
      outboxStore: outbox,
      onOutboxDrop: (entries) => reportDropped(own, entries),
      onChangeKept,
      onChangeLost,
      onChangeInDoubt,
    });
    const own: Build = { client, adapter, opening: 0, signedOutByServer: false, outboxOpened: false };
    build = own;
    channel.client = client;
    patch(store, { updateRequired: null });
    client.onOpen = () => void sayHello(own);
    client.onClose = () => {
      if (build === own) setAuthed(false);
    };
    client.onMessage = (frame) => {
      if (build === own) arrival(() => batch(() => dispatch(own, frame)));
    };
    client.connect();
  }

  function reportDropped(own: Build, entries: readonly OutboxEntry[]): void {
    if (build === own) {
      attempt('[gateway] marking dropped sends failed', () => batch(() => syncs.outboxDropped(entries)));
    }
    attempt('[gateway] reporting dropped sends failed', () => own.adapter.onOutboxDrop?.(entries));
  }

  /** Called after sign-in: only then is it known whose saved outbox may be opened. */
  async function openOutbox(own: Build, userId: string): Promise<void> {
    own.outboxOpened = true;
    let saved: readonly OutboxEntry[] = [];
    try {
      saved = (await own.adapter.outbox?.open(userId)) ?? [];
    } catch {
      // Texts written since then go out all the same, and the next sign-in tries to read the saved ones again.
      own.outboxOpened = false;
    }
    if (build !== own || own.signedOutByServer) return;
    own.client.restoreOutbox(saved);
    resumeSends(own);
  }

  function resumeSends({ client }: Build): void {
    const { openSends } = client;
    if (openSends.length > 0) {
      attempt('[gateway] showing restored sends failed', () => batch(() => syncs.restoreOutbox(openSends)));
    }
    client.flushOutbox();
  }

  async function sayHello(own: Build): Promise<void> {
    own.opening++;
    const { opening } = own;
    const hello = await buildHello(own.adapter, syncs);
    if (build !== own || own.opening !== opening) return;
    own.hasSession = Boolean(hello.sessionToken);
    own.client.send(hello);
  }

  function dispatch(own: Build, received: Frame): void {
    // Frames still on their way when the server ended the session must not bring the account back.
    const signedOut = own.signedOutByServer && channel.selfId === null;
    if (signedOut && !SIGNED_OUT_TYPES.has(received.type)) return;
    // The frame may be of any type; those that the `switch` doesn't know go on to `offer`.
    const frame = syncs.read(received) as (Frame & ConnectionFrame) | null;
    if (!frame) return;
    switch (frame.type) {
      case 'auth-ok':
        authenticate(own, frame);
        return;
      case 'auth-failed':
        refuse(own, frame);
        return;
      case 'rejected': {
        log.warn(`[gateway] rejected: ${frame.reason}`);
        const signOutReason = signOutReasonFor(frame.reason);
        if (signOutReason) signOutByServer(own, signOutReason);
        return;
      }
      case 'session-token':
        void keepRotatedToken(own, frame.token);
        return;
      case 'turn-credentials':
        takeTurnCredentials(frame);
        return;
      case 'update-available':
        log.info(`[gateway] update-available v${frame.version} — checking now`);
        own.adapter.onUpdateAvailable?.(frame.version);
        return;
      case 'features-update':
        patch(store, { features: keepFeatures(store.get().features, frame.features) });
        break;
      case 'self-updated':
        log.info('[gateway] identity updated');
        channel.selfId = frame.self.id;
        announceAuth(frame.self);
        break;
    }
    syncs.offer(frame);
  }

  function announceAuth(self: SelfUser | null, reason?: SignOutReason): void {
    attempt('[gateway] announcing the account failed', () => onAuth(self, reason));
  }

  function authenticate(own: Build, frame: Frame & ConnectionFrames['auth-ok']): void {
    const { self } = frame;
    log.info('[gateway] authenticated');
    own.client.markAuthenticated(frame.features.chatSendNonce === true);
    channel.selfId = self.id;
    sessionId = frame.sessionId ?? null;
    patch(store, {
      features: keepFeatures(store.get().features, frame.features),
      updateRequired: null,
    });
    setAuthed(true);
    announceAuth(self);
    own.client.send({ type: 'turn-request' });
    syncs.offer(frame);
    if (own.adapter.outbox && !own.outboxOpened) void openOutbox(own, self.id);
    else resumeSends(own);
  }

  function refuse(own: Build, { reason, minVersion }: ConnectionFrames['auth-failed']): void {
    if (reason !== 'update-required') {
      log.info('[gateway] session rejected');
      signOutByServer(own, reason === 'expired' ? 'expired' : 'auth-failed');
      return;
    }
    log.info(`[gateway] this version is below the server's minimum (${minVersion || '?'})`);
    setAuthed(false);
    if (store.get().updateRequired?.minVersion !== minVersion)
      patch(store, { updateRequired: { minVersion } });
  }

  function signOutByServer(own: Build, reason: SignOutReason): void {
    // Some servers refuse visitors. That ends no session, least of all a sign-in in progress.
    if (!own.hasSession) return;
    own.signedOutByServer = true;
    forgetAccount();
    own.client.markSignedOut();
    // Unless the session was revoked, the saved texts stay for the same person's next sign-in.
    if (reason === 'revoked') own.client.clearOutbox();
    else own.client.leaveOutbox();
    syncs.reset();
    announceAuth(null, reason);
  }

  async function keepRotatedToken(own: Build, token: string): Promise<void> {
    try {
      const kept = await own.adapter.onSessionToken?.(token);
      if (kept && build === own) own.client.send({ type: 'session-token-ack' });
    } catch {
      // No acknowledgement is sent, so the server goes on accepting the old token.
    }
  }

  function takeTurnCredentials({ iceServers, ttlSec }: ConnectionFrames['turn-credentials']): void {
    turnServers = iceServers;
    stopTurnTimer?.();
    stopTurnTimer = null;
    if (ttlSec <= 0) return;
    // Renewed after four fifths of their lifetime, so that no call starts with credentials about to expire.
    stopTurnTimer = clock.setTimer(ttlSec * 800, () => send({ type: 'turn-request' }));
  }

  const api = apiOf(
    store,
    {
      getIceServers: () => [...(build?.adapter.stunServers ?? []), ...turnServers],
      getSessionId: () => sessionId,
      holdsChanges: () => build?.client.holdsChanges ?? false,
      verifyLiveness: () => build?.client.verifyLiveness(),
      networkReturned: () => build?.client.networkReturned(),
    },
    store.get,
  );

  return {
    ...api,
    get api() {
      return api.get();
    },
    connect(serverUrl, authEpoch) {
      if (target?.serverUrl === serverUrl && target.authEpoch === authEpoch) return;
      target = { serverUrl, authEpoch };
      batch(() => {
        tearDown();
        syncs.reset();
        forgetAccount();
        if (serverUrl) start(serverUrl);
      });
    },
    dispose() {
      target = null;
      tearDown();
      stopPresenceGrace?.();
      store.reset();
    },
  };
}
