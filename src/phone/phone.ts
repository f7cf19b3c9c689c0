// Everything of the phone that is no screen, made here once and without React.
//
// To add a subsystem, make it in a folder of its own as a `Subsystem` (src/gateway/subsystem.ts): its
// synchronisers, what it deletes at sign-out, and whether it is at work. Its line in subsystems.ts brings it into
// the phone: screens find its apis under their names in `phone.gateway`, a sign-out waits for what it deletes,
// and no update cuts off its work. Its screens come late, by `lazyCode`.
import { createInboundLinks, type InboundLinks } from '../account/inboundLinks';
import type { SelfUpdate } from '../account/native/selfUpdate';
import { createMutes } from '../account/notifications/mutes';
import {
  cancelRinging,
  clearNotifications,
  displayRinging,
} from '../account/notifications/notificationDisplay';
import type { NotificationTag } from '../account/notifications/notificationTags';
import { createPushRegistration } from '../account/notifications/pushRegistration';
import {
  onNotificationTap,
  subscribeForegroundTaps,
  takeNotificationTapWithIntent,
} from '../account/notifications/tapStore';
import { createOutboxFiles } from '../account/outboxFiles';
import { createPrefs, type Prefs } from '../account/prefs';
import { createRetentionChoices, type RetentionChoices } from '../account/retentionChoice';
import { createCarriedDrafts } from '../account/session/carriedDrafts';
import { createLazyDeviceKeyHost } from '../account/session/lazyDeviceKeyHost';
import type { Session } from '../account/session/session';
import * as ringer from '../calls/callNotify';
import { createFullScreenPrompt } from '../calls/native/fullScreenPrompt';
import { createKeyguardGate } from '../calls/native/keyguardGate';
import type { Calls } from '../calls/subsystem';
import type { OutboxEntry } from '../gateway/contracts';
import { createGatewaySyncs } from '../gateway/gatewaySyncs';
import { createGatewayChannel } from '../gateway/line/channel';
import { createGatewayConnection } from '../gateway/line/connection';
import type { Subsystem } from '../gateway/subsystem';
import type { Media } from '../media/subsystem';
import { dialogs } from '../platform/screen/dialogs';
import { createStore, type Readable } from '../state/store';
import { createStoreCell } from '../state/storeCell';
import { DraftStore, refOfDraft } from '../state/stores/drafts';
import * as keyguard from '../state/stores/keyguardBridge';
import { createNoticeBoard, NOTICE_MS, type NoticeBoard } from '../state/stores/transientNotice';
import { subscribeToAll } from '../state/subscribeToAll';
import type { ClearMarks } from '../time/places/clearMarks';
import {
  HAPPENS_ONCE_ONLINE,
  MAY_HAVE_HAPPENED,
  NEVER_HAPPENED,
  sendPlace,
} from '../vocabulary/chat/pendingRows';
import { outboxDropNotice } from '../vocabulary/chat/sendFailures';
import { createAdapter } from './adapter';
import { type CallPlaceApi, createCallPlace } from './callPlace';
import { countConnections } from './countConnections';
import { followForeground } from './foreground';
import { type PhoneHosts, thisDevice } from './hosts';
import { createLifecycle } from './lifecycle';
import { createMobileGateway, type MobileGateway } from './mobileGateway';
import { createUpdates } from './native/updates';
import { createDeepLinks } from './navigation/deepLinks';
import {
  clearClosedSearch,
  createNavigation,
  keepToAccount,
  leaveGoneThread,
  type Navigation,
  onThreadOpened,
  tellOfLostCommunities,
} from './navigation/navigation';
import { AT_START } from './navigation/navigationState';
import { createNews } from './news';
import { tellOfNotKept } from './notKept';
import { createOnboarding, type Onboarding } from './onboarding';
import { oncePerRun } from './oncePerRun';
import { followRinging } from './ringingNotice';
import { createSubsystems, joinAreas } from './subsystems';

export interface Phone {
  readonly session: Session;
  readonly gateway: MobileGateway;
  /** Pictures, videos and files of messages. */
  readonly media: Media;
  /** The call that rings, and the one that runs. */
  readonly calls: Calls;
  /** Removes the person's marks of where they work. */
  readonly clearMarks: ClearMarks;
  /** Whether that call covers the app or is a bar at its top. */
  readonly callPlace: CallPlaceApi;
  /** Where in the app the person is, and the steps from there to elsewhere. */
  readonly navigation: Navigation;
  /** Short notices over the screen. */
  readonly notices: NoticeBoard;
  readonly prefs: Prefs;
  /** Each account's own choice of how long the server keeps what the person sends. */
  readonly retentionChoices: RetentionChoices;
  /** The unsent drafts of the composers. */
  readonly drafts: DraftStore;
  /** Rises with each connection that the server accepts. */
  readonly connections: Readable<number>;
  /** Opened links that wait for the person. */
  readonly links: InboundLinks;
  readonly onboarding: Onboarding;
  /** Whether the phone's lock screen is up. */
  readonly locked: Readable<boolean>;
  readonly selfUpdate: SelfUpdate;
  /** Opens what a notification, or a search hit, is about. */
  openTag(tag: NotificationTag): void;
  signOut(): Promise<void>;
  /** Whether a sign-out would lose unsent drafts. */
  holdsDrafts(): Promise<boolean>;
  /** Whether a sign-out would lose changes made without a connection, apart from the messages on the screen. */
  holdsPendingChanges(): Promise<boolean>;
  /** Stores the drafts for the next window, or the next start of the app. */
  carryDrafts(): Promise<void>;
  /** Returns the function that ends the phone for good. */
  start(): () => void;
}

export function createPhone(session: Session, hosts: PhoneHosts = thisDevice): Phone {
  const { clock, openSocket, appState, secureStore } = hosts;
  const notices = createNoticeBoard(clock, NOTICE_MS, appState);
  const navigation = createNavigation();
  const outbox = createOutboxFiles(createStoreCell(secureStore, 'rozerivu.outboxKey'), hosts.documents);
  const prefs = createPrefs(secureStore);
  const retentionChoices = createRetentionChoices(secureStore, prefs);
  const mutes = createMutes(secureStore, clock);
  const deviceKeys = createLazyDeviceKeyHost(secureStore);
  const drafts = new DraftStore(clock, () => subsystems.media.retention.get());
  const carriedDrafts = createCarriedDrafts(secureStore, drafts);
  const links = createInboundLinks(hosts.links, () => session.get().serverUrl);
  const onboarding = createOnboarding(secureStore);
  const lock = createKeyguardGate({ keyguard, appState, clock, isRinging: ringer.isRinging });

  const news = createNews({
    clock,
    appState,
    session,
    prefs,
    mutes,
    notices,
    navigation,
  });
  const channel = createGatewayChannel();
  const account = createGatewaySyncs(
    channel,
    {
      ...news,
      onEventRoom: (...room) => subsystems.calls.onEventRoom(...room),
      endUploads: (isGone) => subsystems.media.sends.lose((key) => isGone(refOfDraft(key))),
    },
    clock,
  );
  const subsystems = createSubsystems({
    gateway: account,
    alerts: news,
    prefs,
    drafts,
    deviceKeys,
    notices,
    session,
    hosts,
    outbox,
    connection: () => connection.api,
  });
  const each: readonly Subsystem[] = Object.values(subsystems);
  const areas = joinAreas(account, subsystems);

  const updates = createUpdates({
    ...hosts,
    session,
    prefs,
    drafts,
    restartInputs: () => ({
      phase: session.get().phase,
      onboarded: onboarding.get(),
      locked: lock.locked.get(),
      navigation: navigation.get(),
      linkWaits: links.isWaiting(),
    }),
    restartSources: [session, onboarding, lock.locked, navigation, links],
    isAtWork: () => each.some((subsystem) => subsystem.isAtWork?.()),
  });

  const tellOfWaiting = oncePerRun(clock, () => notices.showNotice(HAPPENS_ONCE_ONLINE));
  const tellOfLost = oncePerRun(clock, () => notices.showNotice(NEVER_HAPPENED, { priority: true }));
  // The text says so itself, but only in its conversation, which the person may have left long ago.
  const tellOfUnsent = (dropped: readonly OutboxEntry[]) => {
    const texts = dropped.filter(({ msg }) => sendPlace(msg) !== undefined);
    if (texts.length > 0) notices.showNotice(outboxDropNotice(texts.length), { priority: true });
  };
  const adapterFor = (serverUrl: string) =>
    createAdapter(serverUrl, {
      ...hosts,
      session,
      outbox,
      onUpdateAvailable: () => void updates.selfUpdate.check(),
      onOutboxDrop: tellOfUnsent,
      onChangeKept: tellOfWaiting,
      onChangeLost: tellOfLost,
      onChangeInDoubt: () => notices.showNotice(MAY_HAVE_HAPPENED),
    });
  const inputs = { adapterFor, syncs: areas, onAuth: session.onGatewayAuth };
  const connection = createGatewayConnection(channel, inputs, { clock, openSocket });
  const gateway = createMobileGateway({ ...account, areas, connection });
  const connections = createStore(0);

  const place = createCallPlace({
    calls: subsystems.calls,
    hasApp: {
      get: () => onboarding.get() === true && !lock.locked.get() && !connection.api.updateRequired,
      subscribe: subscribeToAll(onboarding, lock.locked, connection),
    },
  });

  const push = createPushRegistration(gateway);
  const taps = { takeNotificationTapWithIntent, onNotificationTap };
  const deepLinks = createDeepLinks({ taps, gateway, navigation });

  session.keepForOwner(
    { forget: outbox.clearPersistedOutbox, setAside: outbox.closePersistedOutbox },
    carriedDrafts,
    { forget: links.forgetSetAside, setAside: links.setAside },
  );
  session.forgetToo(deviceKeys.clear);
  for (const { forget = () => {}, setAside } of each) {
    if (setAside) session.keepForOwner({ forget, setAside });
    else session.forgetToo(forget);
  }

  const fullScreenPrompt = createFullScreenPrompt(ringer, dialogs);
  const askForFullScreenCalls = () => {
    if (session.get().phase === 'signed-in' && onboarding.get()) fullScreenPrompt();
  };

  const { start, signOut } = createLifecycle({
    session,
    services: [
      () => {
        void prefs.load();
        void mutes.load();
        return () => notices.dispose();
      },
      subsystems.media.transfers.start,
      subsystems.calls.start,
      place.start,
      () => {
        if (ringer.hasRinger) return () => {};
        const { ringing } = subsystems.calls;
        return followRinging({ ringing, appState, display: displayRinging, cancel: cancelRinging });
      },
      () => subsystems.calls.isBusy.subscribe(() => lock.setBusy(subsystems.calls.isBusy.get())),
      () => countConnections(connection, connections),
      () => hosts.network.onReturn(() => connection.api.networkReturned()),
      () => followForeground(appState, gateway, connection, subsystems.media.transfers.keepAlive),
      () =>
        carriedDrafts.follow(appState, clock, () =>
          Promise.all([outbox.saved(), subsystems.media.sending.noted()]),
        ),
      () => keepToAccount(navigation, gateway),
      () => tellOfLostCommunities(gateway, notices.showNotice),
      () => leaveGoneThread(navigation, gateway, clock, notices.showNotice),
      () => clearClosedSearch(navigation, gateway),
      () => tellOfNotKept(outbox.notKept, connection, notices),
      // A notice about the conversation would cover its name.
      () => onThreadOpened(navigation, notices.dismiss),
      () => subscribeToAll(session, onboarding)(askForFullScreenCalls),
      lock.start,
      links.start,
      subscribeForegroundTaps,
      ...deepLinks.services,
      () => connections.subscribe(() => void push.connected()),
      push.followPermission,
      ...updates.services,
    ],
    connect: connection.connect,
    disconnect() {
      connection.dispose();
      areas.dispose();
      for (const subsystem of each) subsystem.dispose?.();
    },
    setWriter(userId) {
      drafts.resetDraftsForAccount(userId);
      void carriedDrafts.take(userId);
      if (!userId) return;
      void retentionChoices.follow(userId);
      for (const subsystem of each) subsystem.restore?.();
    },
    dropOpened() {
      links.leave();
      // The next person would take them for notices and questions about their own account.
      notices.clear();
      dialogs.takeBackAll();
    },
    clear() {
      navigation.go(() => AT_START);
      mutes.applyAll([]);
      void clearNotifications();
      // Earlier versions kept the texts of the last notifications there.
      secureStore.delete('rozerivu.toldNews').catch(() => {});
    },
    setSignedIn(signedIn) {
      if (signedIn) links.arrive();
      else push.signedOut();
      deepLinks.setSignedIn(signedIn);
    },
    takeLeave() {
      subsystems.calls.call.get().leaveAtOnce();
      push.unregisterNow();
    },
  });

  return {
    session,
    gateway,
    media: subsystems.media,
    calls: subsystems.calls,
    clearMarks: subsystems.time.clearMarks,
    callPlace: place.api,
    navigation,
    notices,
    prefs,
    retentionChoices,
    drafts,
    connections,
    links,
    onboarding,
    locked: lock.locked,
    selfUpdate: updates.selfUpdate,
    openTag: deepLinks.openTag,
    signOut,
    holdsDrafts: async () => drafts.anyDraftWithContent(0) || carriedDrafts.holdsUntaken(),
    holdsPendingChanges: async () => connection.api.holdsChanges() || outbox.holdsUnopened(),
    carryDrafts: carriedDrafts.save,
    start() {
      // Independent of any account; the first screen waits for it.
      void onboarding.load();
      return start();
    },
  };
}
