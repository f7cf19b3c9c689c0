// Everything that lives as long as the app's screen, each service built on those before it.
import { useCallback, useEffect, useRef, useState } from 'react';
import { useMessageAlerts } from '../account/notices/messageAlerts';
import { cancelMessageNotification, cancelMessageNotifications } from '../account/notices/notifications';
import { useMobilePush } from '../account/notices/useMobilePush';
import {
  type NotificationDeepLink,
  useNotificationDeepLink,
} from '../account/notices/useNotificationDeepLink';
import { type SetPref, usePrefs } from '../account/prefs';
import { type AuthSession, useAuthSession } from '../account/session/useAuthSession';
import type { SelfUpdateControls } from '../account/updates/selfUpdate';
import { selfUpdateControls, useSelfUpdate } from '../account/updates/useSelfUpdate';
import { useUnmeteredNetwork } from '../account/updates/useUnmeteredNetwork';
import { type InboundLinks, useInboundLinks } from '../account/useInboundLinks';
import type { MobileGateway } from '../phone/mobileGateway';
import { type CallCallbacks, useMobileGateway } from '../phone/useMobileGateway';
import { keepAppOffline } from '../platform/appWorker';
import { systemClock } from '../platform/clock';
import { isForeground, useOnForeground } from '../state/hooks/useIsForeground';
import { useLatest } from '../state/hooks/useLatest';
import { setInviteBase } from '../state/stores/inviteLinks';
import type { AppPrefs } from '../state/stores/prefsCache';
import { createNoticeBoard, type NoticeBoard } from '../state/stores/transientNotice';
import { loadEmojiPickerState } from '../ui/emoji/picker/emojiStore';
import { setAnimEmojiBase } from '../ui/thread/scenes/emojiAnimation';
import { setMediaOrigin } from '../vocabulary/server';
import { type MobileCall, useMobileCall } from './neighbours/calls';
import { type AvatarControls, type MobileFiles, useMobileAvatar, useMobileFiles } from './neighbours/media';
import { type OpenPlaceActions, type OpenPlaces, useOpenPlaces } from './shell/useOpenPlaces';
import { useSignedOutClearing } from './useSignedOutClearing';

export interface RootServices {
  readonly session: AuthSession;
  readonly prefs: AppPrefs;
  readonly setPref: SetPref;
  readonly gateway: MobileGateway;
  readonly call: MobileCall | null;
  readonly files: MobileFiles | null;
  readonly avatar: AvatarControls | null;
  readonly update: SelfUpdateControls;
  readonly places: OpenPlaces;
  readonly go: OpenPlaceActions;
  readonly links: InboundLinks;
  readonly deepLink: NotificationDeepLink;
  readonly notices: NoticeBoard;
  /** A community that the Home tab is asked to show. */
  readonly focusCommunityId: string | null;
  focusCommunity(communityId: string | null): void;
  signOut(): void;
}

/** Where links, media and pictures of the server are recognised and fetched. */
function useServerBases(serverUrl: string): void {
  useEffect(() => {
    setAnimEmojiBase(serverUrl);
    setMediaOrigin(serverUrl);
    setInviteBase(serverUrl);
  }, [serverUrl]);
}

/** What the person sees in the app needs no notification beside it. */
function useClearedTray(): void {
  useOnForeground(cancelMessageNotifications);
  useEffect(() => {
    if (isForeground()) void cancelMessageNotifications();
  }, []);
}

export function useRootServices(): RootServices {
  const session = useAuthSession();
  const { phase, self, serverUrl, authEpoch, getSessionToken, storeRotatedToken, logout } = session;
  const { prefs, setPref } = usePrefs();
  useServerBases(serverUrl);
  useEffect(() => void loadEmojiPickerState(), []);

  const [notices] = useState(() => createNoticeBoard(systemClock));
  const { showNotice } = notices;
  const [places, go] = useOpenPlaces();
  const openThread = places.dm ?? places.group ?? places.channel;
  useEffect(() => {
    // It would cover the name of the very conversation that it told of.
    if (openThread) notices.dismiss();
  }, [openThread, notices]);
  const links = useInboundLinks(phase);
  const [focusCommunityId, focusCommunity] = useState<string | null>(null);

  // Nobody is asked or connected before it is known which server is the person's.
  const knownServerUrl = phase === 'checking' ? null : serverUrl;
  const selfUpdate = useSelfUpdate({
    serverUrl: knownServerUrl,
    autoDownload: prefs.autoDownloadApk,
    wifiOnly: prefs.autoDownloadApkWifiOnly,
    unmetered: useUnmeteredNetwork(),
  });
  const alerts = useMessageAlerts({
    bannersEnabled: prefs.messageNotifications,
    selfUserId: self?.id ?? null,
    showNotice,
    openDmRef: useLatest(places.dm),
    openGroupRef: useLatest(places.group),
    openChannelRef: useLatest(places.channel),
  });
  // The calls are built on the gateway, which tells them of call events.
  const callCallbacksRef = useRef<CallCallbacks>({});
  const gateway = useMobileGateway({
    ...alerts,
    serverUrl: knownServerUrl,
    authEpoch,
    getSessionToken,
    storeRotatedToken,
    onAuth: session.onGatewayAuth,
    callCallbacksRef,
    onUpdateAvailable: () => void selfUpdate.check(),
    onConversationReadElsewhere: (tag) => void cancelMessageNotification(tag),
    onCommunityError: showNotice,
    onCommunityJoined(community) {
      focusCommunity(community.id);
      showNotice(`Joined ${community.name}`);
    },
  });
  const call = useMobileCall({
    serverUrl,
    selfName: self?.displayName ?? 'Me',
    gateway,
    onNotice: showNotice,
  });
  useEffect(() => {
    callCallbacksRef.current = call?.gatewayCallbacks ?? {};
  }, [call]);
  const files = useMobileFiles(gateway);
  const avatar = useMobileAvatar(gateway);

  const { unregisterNow } = useMobilePush({
    authed: phase === 'signed-in',
    register: gateway.registerPushToken,
    unregister: gateway.unregisterPushToken,
  });
  useClearedTray();
  useEffect(() => {
    // Fetching every file of the app at once would hold up those of the first screen.
    if (phase !== 'checking') void keepAppOffline();
  }, [phase]);
  const deepLink = useNotificationDeepLink({ phase, ...go });
  useSignedOutClearing(phase, call, go);

  const signOut = useCallback(() => {
    // While the connection still belongs to the account.
    unregisterNow();
    void logout();
  }, [unregisterNow, logout]);

  return {
    session,
    prefs,
    setPref,
    gateway,
    call,
    files,
    avatar,
    update: selfUpdateControls(selfUpdate),
    places,
    go,
    links,
    deepLink,
    notices,
    focusCommunityId,
    focusCommunity,
    signOut,
  };
}
