/*
 * Binds one friend's slice of the gateway state to the shared ThreadScreen. State comes in through
 * useGatewayValue selectors, mostly looked up by the friend's userId, and user actions go back out
 * as calls on the same gateway. Small hooks each prepare one group of props: the thread window
 * with its actions, the read marks, the AI stop action and the banner. The thread hook has to run
 * before the read marks, which are computed from its messages and its parked state. Optional props
 * and server feature flags decide which actions are offered.
 */
import { type ReactNode, useCallback, useMemo } from 'react';
import type { ConversationTarget } from '../../../gateway/ai/records';
import { aiPermissionVersion, pendingAiRequestFrom } from '../../../gateway/ai/views';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { systemClock } from '../../../platform/clock';
import { useLatest } from '../../../state/hooks/useLatest';
import { useMidnightRefresh } from '../../../state/hooks/useMidnightRefresh';
import { openSecretThread } from '../../../state/stores/openSecretThread';
import { aiDenyConfirm } from '../../../vocabulary/aiTexts';
import type { CallEvent } from '../../../vocabulary/callRows';
import type { PendingSend } from '../../../vocabulary/chat/pendingRows';
import { dmReceiptLabel, dmSeenMarkerId } from '../../../vocabulary/chat/receipts';
import type { TransferView } from '../../../vocabulary/files/transfers';
import type { Friend, ProfileTarget } from '../../../vocabulary/people/people';
import { Avatar } from '../../controls/Avatar';
import { ConnectionWaitLine, useConnectionWait } from '../../controls/connectionWait';
import { IconButton } from '../../controls/IconButton';
import { showAlert } from '../../overlays/alert';
import { profileTargetOf } from '../../people/profile/profileCard';
import { conversationRefFor } from '../../thread/forward/forwarding';
import { hasUnsentAfter } from '../../thread/list/unsentRows';
import { type ThreadWindowSource, useThreadWindow } from '../../thread/messageWindow';
import { ThreadScreen } from '../../thread/ThreadScreen';
import type { FileActions, ThreadMenuRow, ThreadScreenProps } from '../../thread/threadTypes';
import { type ThreadLifecycle, useThreadLifecycle } from '../../thread/useThreadLifecycle';
import { AiDraftBanner, AiRequestCard, hasAiDraftBanner } from './AiCards';
import { CallbackRequestBanner } from './CallbackRequestBanner';
import { useMuteControl } from './muteControls';
import { PresenceSubtitle } from './PresenceSubtitle';
import { useThreadFeatures } from './threadFeatures';

/** The files under way between this device and the friend, and what can be done with them. */
export interface DmFiles extends FileActions {
  /**
   * The whole object also goes to ThreadScreen as fileActions; this list and onSend are read off
   * it separately.
   */
  readonly transfers: readonly TransferView[];
  /** Picks a file and offers it to the friend. */
  readonly onSend: () => void;
}

export interface DmScreenProps {
  readonly friend: Friend;
  readonly selfUserId: string;
  readonly dm: MobileGateway;
  /** Absent when this device can't send files. */
  readonly files?: DmFiles;
  readonly onForward?: ThreadScreenProps['onForward'];
  readonly onBack: () => void;
  /** Absent where the app can make no calls. */
  readonly onCall?: (friend: Friend) => void;
  readonly onOpenProfile: (profile: ProfileTarget) => void;
  /** A call rings out or runs. */
  readonly callBusy?: boolean;
  /**
   * While this is false the avatar gets no status, whatever friend.status holds.
   */
  readonly presenceLive: boolean;
  /** Absent while secret chats can't be used here. */
  readonly secret?: { readonly started: boolean };
}

/**
 * Tells the shared window hook which gateway fields hold direct messages. It sits at module level
 * so that the hook gets the same object on each render.
 */
const WINDOW: ThreadWindowSource = {
  messages: (gateway) => gateway.dms,
  hasMore: (gateway) => gateway.hasMoreHistory,
  hasMoreNewer: (gateway) => gateway.hasMoreNewerHistory,
  landing: (gateway) => gateway.jumpTarget,
};

/**
 * Shared empty lists for the fallbacks below. An inline `?? []` would make a new array on each
 * render, which a comparison by identity would take for a change.
 */
const NO_CALLS: readonly CallEvent[] = [];
const NO_SENDS: readonly PendingSend[] = [];
const NOBODY: readonly string[] = [];

/** The conversation with one friend. */
export function DmScreen(props: DmScreenProps) {
  const { friend, selfUserId, dm, files, onForward, onBack, onCall, onOpenProfile, callBusy = false } = props;
  const { userId, displayName: name, avatarAccent, avatarUrl } = friend;
  // Lets callFriend read the current props at press time without listing them as dependencies, so
  // its identity survives a new friend object or a new onCall.
  const latest = useLatest(props);
  // canJump is taken out because it is no ThreadScreen prop: it only decides what useDmThread
  // offers. The rest, longText and textCap, is spread onto the screen as it is.
  const { canJump, ...features } = useThreadFeatures(dm);
  const thread = useDmThread(dm, userId, canJump);
  const canAskBack = useGatewayValue(dm, (g) => g.features.callbackRequests === true);
  const pendingSends = useGatewayValue(dm, (g) => g.pendingDms.get(userId)) ?? NO_SENDS;
  const isTyping = useGatewayValue(dm, (g) => g.typing.get(userId)) ?? false;
  const pinned = useGatewayValue(dm, (g) => g.pins.get(userId));
  const callEvents = useGatewayValue(dm, (g) => g.callEvents.get(userId)) ?? NO_CALLS;
  const mute = useMuteControl({ convoId: userId, title: name });
  const waiting = useConnectionWait();

  const callFriend = useCallback(() => latest.current.onCall?.(latest.current.friend), [latest]);
  // Undefined exactly when onCall is absent. The header button, the call-back action and the
  // request to be called back all hang on this one value, so they disappear together.
  const call = onCall && callFriend;
  const askCallBack = useCallback(() => dm.requestCallback(userId), [dm, userId]);
  // Only two people write here, so an id that is not one's own is taken to be the friend's without
  // a lookup.
  const resolveAuthor = useCallback(
    (id: string) => ({ name: id === selfUserId ? 'You' : name, isBot: false }),
    [selfUserId, name],
  );
  // Built from single fields and not from friend, so a new friend object that differs only in
  // status leaves the list as it was. The same holds for seenBy, which needs the name under
  // displayName instead.
  const mentionCandidates = useMemo(
    () => [{ userId, name, avatarAccent, avatarUrl }],
    [userId, name, avatarAccent, avatarUrl],
  );
  const seenBy = useMemo(
    () => [{ userId, displayName: name, avatarAccent, avatarUrl }],
    [userId, name, avatarAccent, avatarUrl],
  );
  const typingNames = useMemo(() => (isTyping ? [name] : NOBODY), [isTyping, name]);
  const readMarks = useReadMarks(dm, userId, selfUserId, thread, hasUnsentAfter(pendingSends));
  const stopAi = useStopAi(dm, userId);
  const banner = useDmBanner(dm, friend, callBusy, call);

  // The spreads come first, so a prop written out below them wins if both carry the same name. The
  // mute sheet is drawn beside the thread, not inside it. While the connection is waited for, the
  // wait line takes the place of the presence subtitle.
  return (
    <>
      <ThreadScreen
        {...thread}
        {...readMarks}
        {...features}
        title={name}
        onBack={onBack}
        selfUserId={selfUserId}
        conversationRef={conversationRefFor('dm', userId)}
        placeholder={`Message ${name}`}
        emptyText={`No messages yet — say hi to ${name}.`}
        resolveAuthor={resolveAuthor}
        mentionCandidates={mentionCandidates}
        typingNames={typingNames}
        seenBy={seenBy}
        pendingSends={pendingSends}
        onRetryPending={(nonce) => dm.retryPendingDm(userId, nonce)}
        onDiscardPending={(nonce) => dm.discardPendingDm(userId, nonce)}
        onReact={dm.reactDm}
        onEditMessage={dm.editDm}
        onDeleteMessage={dm.deleteDm}
        onPin={dm.pinDm}
        pins={{ records: pinned, request: () => dm.requestDmPins(userId) }}
        onForward={onForward}
        onStopAi={stopAi}
        callEvents={callEvents}
        onCallBack={call}
        callBackDisabled={callBusy}
        onAskCallBack={call && canAskBack ? askCallBack : undefined}
        fileTransfers={files?.transfers}
        fileActions={files}
        onAttachFile={files?.onSend}
        leading={
          <Avatar
            size={32}
            name={name}
            userId={userId}
            accent={avatarAccent}
            avatarUrl={avatarUrl}
            status={props.presenceLive ? friend.status : undefined}
          />
        }
        subtitle={
          waiting ? <ConnectionWaitLine /> : <PresenceSubtitle friend={friend} live={props.presenceLive} />
        }
        onPressTitle={() => onOpenProfile(profileTargetOf(friend))}
        muted={mute.muted}
        menuRows={[mute.menuRow, ...secretRows(userId, props.secret)]}
        headerAction={
          call && (
            <IconButton
              name="phone"
              variant="plain"
              disabled={callBusy}
              accessibilityLabel={`Call ${name}`}
              onPress={call}
            />
          )
        }
        banner={banner}
      />
      {mute.sheet}
    </>
  );
}

/**
 * Joins the window's state with the gateway's direct message actions in the shape that
 * useThreadLifecycle takes. The methods are handed over detached from dm, so they can't count on
 * `this` being the gateway. Without server support for jumping, both jumpTo and returnToPresent
 * are undefined.
 */
function useDmThread(dm: MobileGateway, userId: string, canJump: boolean): ThreadLifecycle {
  return useThreadLifecycle(userId, {
    ...useThreadWindow(dm, userId, WINDOW),
    setActive: dm.setActiveConversation,
    requestHistory: dm.requestHistory,
    loadOlder: dm.loadOlderHistory,
    markRead: dm.markRead,
    sendRead: dm.sendRead,
    send: dm.sendDm,
    sendTyping: dm.sendDmTyping,
    jumpTo: canJump ? dm.jumpToMessage : undefined,
    returnToPresent: canJump ? dm.returnToPresent : undefined,
    clearLanding: dm.clearJumpTarget,
  });
}

/**
 * Derives the receipt text and the place of the seen marker from the same readUpTo and parked
 * values, so the two can't disagree about how far the friend has read.
 */
function useReadMarks(
  dm: MobileGateway,
  userId: string,
  selfUserId: string,
  { messages, hasMoreNewer: parked = false }: ThreadLifecycle,
  unsentAfter: boolean,
): Pick<ThreadScreenProps, 'receipt' | 'seenByAt'> {
  // With no receipt known for this friend the mark is 0, while readAt below stays undefined.
  const readUpTo = useGatewayValue(dm, (g) => g.receipts.get(userId)) ?? 0;
  const readAt = useGatewayValue(dm, (g) => g.receiptTimes.get(userId));
  // "Seen 14:05" becomes "Seen yesterday 14:05".
  useMidnightRefresh();
  // Undefined in an empty thread; dmReceiptLabel gets it as it is.
  const last = messages.at(-1);
  // The label is worked out again on each render with the clock's present time. It is not
  // memoised, since the midnight refresh above changes none of its inputs except that time.
  const receipt = dmReceiptLabel(
    { last, myId: selfUserId, readUpTo, readAt, parked, unsentAfter },
    systemClock.now(),
  );
  return { receipt, seenByAt: dmSeenMarkerId(messages, selfUserId, readUpTo, parked) ?? null };
}

/** Takes back what the friend's AI was allowed; absent while it is allowed nothing. */
function useStopAi(dm: MobileGateway, userId: string): ThreadScreenProps['onStopAi'] {
  // Finds the friend's record only if its state is 'allowed'; a pending one is left to the banner.
  // The result is undefined if the feature is off, the permission list is not there or nothing
  // matches, and then no stop action is offered.
  const allowed = useGatewayValue(dm, (g) =>
    g.features.aiDms === true
      ? g.ai.aiPermissions?.find((p) => p.fromUserId === userId && p.state === 'allowed')
      : undefined,
  );
  // Sends the state being changed, 'allowed', along with a version taken from the very record
  // found above. The banner's answers send 'pending' and the request's requestedAt in the same
  // places.
  return allowed && ((id) => dm.ai.setAiPermission(id, false, 'allowed', aiPermissionVersion(allowed)));
}

/**
 * Stacks up to three notices in a fixed order: a request to be called back, a request from the
 * friend's AI, and AI drafts for this conversation.
 */
function useDmBanner(
  dm: MobileGateway,
  friend: Friend,
  callBusy: boolean,
  call: (() => void) | undefined,
): ReactNode {
  const { userId, displayName: name } = friend;
  const features = useGatewayValue(dm, (g) => g.features);
  const callback = useGatewayValue(dm, (g) => g.callbackRequests.find((r) => r.fromUserId === userId));
  // With aiDms off this is undefined, and so is the request derived from it below.
  const ai = useGatewayValue(dm, (g) => (features.aiDms === true ? g.ai : undefined));
  const request = ai && pendingAiRequestFrom(ai.aiPermissions, userId);
  const target: ConversationTarget = { kind: 'dm', userId };
  const showsDrafts = features.aiSettings === true && hasAiDraftBanner(ai, target);
  // Returns undefined and not an empty fragment, so that ThreadScreen can tell that there is no
  // banner. The hooks all stand above this line, as React needs them to run in the same order on
  // each render.
  if (!callback && !request && !showsDrafts) return undefined;

  // Both values come in as arguments, so the alert answers the request for which it was opened
  // even if a newer one arrives while it is showing. Nothing is sent before the destructive button
  // is pressed.
  function denyAi(held: number | undefined, requestedAt: number): void {
    const { title, body } = aiDenyConfirm(name, held);
    showAlert(title, body, [
      { text: 'Cancel', style: 'cancel' },
      {
        text: 'Don’t allow',
        style: 'destructive',
        onPress: () => dm.ai.setAiPermission(userId, false, 'pending', requestedAt),
      },
    ]);
  }

  // The card's key holds requestedAt, so a new request from the same friend mounts a fresh card
  // and drops the old one's local state. For example, going from "u1 1000" to "u1 2000" remounts
  // it, while a change of held alone does not.
  return (
    <>
      {callback && (
        <CallbackRequestBanner
          name={name}
          at={callback.at}
          callBusy={callBusy}
          onCallBack={call}
          onDismiss={() => dm.dismissCallback(userId)}
        />
      )}
      {request && (
        <AiRequestCard
          key={`${userId} ${request.requestedAt}`}
          name={name}
          presenceChoice={features.aiReach === true}
          held={request.held}
          dropsAt={request.dropsAt}
          onAllow={(seePresence) =>
            dm.ai.setAiPermission(userId, true, 'pending', request.requestedAt, seePresence)
          }
          onDeny={() => denyAi(request.held, request.requestedAt)}
        />
      )}
      {ai && showsDrafts && <AiDraftBanner ai={ai} target={target} />}
    </>
  );
}

/**
 * Gives an empty list when secret chats can't be used, so the spread into menuRows adds nothing.
 * Whether a chat was started changes only the label; the press does the same in both cases.
 */
function secretRows(userId: string, secret: DmScreenProps['secret']): readonly ThreadMenuRow[] {
  if (!secret) return [];
  return [
    {
      key: 'secret',
      icon: 'lock',
      label: secret.started ? 'Open the secret chat' : 'Start a secret chat',
      testID: 'dm-secret-chat',
      onPress: () => openSecretThread(userId),
    },
  ];
}
