// What follows when the account hears of something: notices in the app, notifications, and changes in the app itself.
import { createMessageAlerts, type MessageAlertCallbacks } from '../account/notifications/messageAlerts';
import type { Mutes } from '../account/notifications/mutes';
import {
  cancelMessageNotification,
  displayEventNotification,
  displayTimeNotification,
  isMessageNotified,
  replaceMessageNotification,
  scheduleMessageNotification,
} from '../account/notifications/notificationDisplay';
import { channelTag, dmTag, groupTag } from '../account/notifications/notificationTags';
import type { Prefs } from '../account/prefs';
import type { Session } from '../account/session/session';
import type { GatewaySyncOptions } from '../gateway/gatewaySyncs';
import { callInFront } from '../state/stores/callInFront';
import type { NoticeBoard } from '../state/stores/transientNotice';
import { UNSENT_GONE } from '../vocabulary/chat/pendingRows';
import { dmFailureLabel } from '../vocabulary/chat/sendFailures';
import { GROUP_REFUSED } from '../vocabulary/people/noticeTexts';
import type { PhoneHosts } from './hosts';
import type { Navigation } from './navigation/navigation';
import { showCommunity, threadTag } from './navigation/navigationState';

interface NewsParts extends Pick<PhoneHosts, 'clock' | 'appState'> {
  readonly session: Pick<Session, 'get'>;
  readonly prefs: Pick<Prefs, 'get'>;
  readonly mutes: Mutes;
  readonly notices: Pick<NoticeBoard, 'showNotice'>;
  readonly navigation: Navigation;
}

/** The alerts that subsystems call with news of their own. */
export type SubsystemAlerts = Pick<
  MessageAlertCallbacks,
  'onTimeNotice' | 'onSecretMessage' | 'onMediaKeyNotice' | 'onMissedCall'
> &
  Required<Pick<GatewaySyncOptions, 'hearsOfMissed' | 'onSendFailed'>>;

/** The first two are answered in `phone.ts`; of the others the person isn't told. */
type Untold = 'onEventRoom' | 'endUploads' | 'onFriendOnline' | 'onGroupCreated';
type Told = Required<Omit<GatewaySyncOptions, Untold>> & SubsystemAlerts;

/** The type of the result demands each alert that is called, and refuses one under a name that nobody calls. */
export function createNews(parts: NewsParts): Told & Pick<Told, keyof MessageAlertCallbacks> {
  const { clock, appState, session, prefs, mutes, notices, navigation } = parts;
  const { showNotice } = notices;
  const alerts = createMessageAlerts({
    now: clock.now,
    isForeground: () => appState.current() === 'active',
    isMuted: mutes.isMuted,
    openTag: () => (callInFront.get() ? null : threadTag(navigation.get())),
    selfUserId: () => session.get().self?.id ?? null,
    // While notifications are paused, the server holds back only its own push messages.
    bannersEnabled: () =>
      prefs.get().messageNotifications && session.get().self?.notificationsPaused !== true,
    showNotice,
    notifyOfMessage: scheduleMessageNotification,
    replaceMessage: replaceMessageNotification,
    notifyOfEvent: displayEventNotification,
    notifyOfTime: displayTimeNotification,
  });
  return {
    ...alerts,
    // A request that was already waiting when the phone connected is no news.
    onAiRequest: (userId, name, requestedAt, first, held) =>
      first ? undefined : alerts.onAiRequest(userId, name, requestedAt, held),
    hearsOfMissed: () => appState.current() !== 'active',
    isNotified: isMessageNotified,
    onMessageGone: replaceMessageNotification,
    onDmReadElsewhere: (userId) => void cancelMessageNotification(dmTag(userId)),
    onGroupReadElsewhere: (groupId) => void cancelMessageNotification(groupTag(groupId)),
    onChannelReadElsewhere: (communityId, channelId) =>
      void cancelMessageNotification(channelTag(communityId, channelId)),
    onCommunityError: showNotice,
    onGroupError: () => showNotice(GROUP_REFUSED),
    onTooLate: showNotice,
    onSendFailed: (reason) => showNotice(dmFailureLabel(reason)),
    // With priority, so that the notice about the closed conversation doesn't replace it.
    onUnsentGone: () => showNotice(UNSENT_GONE, { priority: true }),
    onCommunityCreated(community, _created, isPrompt) {
      if (isPrompt) navigation.go(showCommunity(community.id));
      showNotice(`Joined ${community.name}`);
    },
    mutes,
  };
}
