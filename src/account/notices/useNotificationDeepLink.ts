import { useCallback, useEffect, useMemo, useState } from 'react';
import { useLatest } from '../../state/hooks/useLatest';
import { clearFriendsTap, requestFriendsPending } from '../../state/stores/friendsTap';
import { openSecretThread } from '../../state/stores/openSecretThread';
import type { SessionPhase } from '../session/session';
import type { NotificationTag, ParsedNotificationTag } from './notificationTags';
import {
  deepLinkTargetOf,
  onNotificationTap,
  subscribeForegroundTaps,
  type TapIntent,
  takeNotificationTap,
  takeNotificationTapWithIntent,
} from './tapStore';

/** What the main shell opens inside a community. */
export type CommunityTapTarget =
  | { readonly kind: 'event'; readonly communityId: string; readonly eventId: string }
  | { readonly kind: 'mytime'; readonly communityId: string }
  | {
      readonly kind: 'time';
      readonly communityId: string;
      readonly requestId: string;
      /** Only arms the choice: the person still confirms it. */
      readonly intent?: TapIntent;
    };

export interface DeepLinkOptions {
  readonly phase: SessionPhase;
  openDm(userId: string | null): void;
  openGroup(groupId: string | null): void;
  openChannel(place: { readonly communityId: string; readonly channelId: string } | null): void;
  closeProfile(): void;
}

export interface NotificationDeepLink {
  /** Opens what a notification, or a search hit, is about. */
  openTag(tag: NotificationTag): void;
  readonly communityTap: { readonly target: CommunityTapTarget | null; clear(): void };
}

/** Exactly the tapped conversation is open afterwards. */
function openConversation(target: ParsedNotificationTag, options: DeepLinkOptions): void {
  openSecretThread(target.kind === 'sdm' ? target.userId : null);
  options.openDm(target.kind === 'dm' ? target.userId : null);
  options.openGroup(target.kind === 'group' ? target.groupId : null);
  options.openChannel(
    target.kind === 'channel' ? { communityId: target.communityId, channelId: target.channelId } : null,
  );
  options.closeProfile();
}

/** Takes the person where a tapped notification points, as soon as they are signed in. */
export function useNotificationDeepLink(options: DeepLinkOptions): NotificationDeepLink {
  const { phase } = options;
  const latest = useLatest(options);
  const [target, setTarget] = useState<CommunityTapTarget | null>(null);
  const clear = useCallback(() => setTarget(null), []);

  const openTag = useCallback(
    (tag: NotificationTag, intent?: TapIntent) => {
      const parsed = deepLinkTargetOf(tag);
      if (!parsed) return;
      switch (parsed.kind) {
        case 'friends':
          return requestFriendsPending();
        case 'event':
        case 'mytime':
          return setTarget(parsed);
        case 'time':
          return setTarget({ ...parsed, ...(intent && { intent }) });
        default:
          openConversation(parsed, latest.current);
      }
    },
    [latest],
  );

  useEffect(() => subscribeForegroundTaps(), []);

  useEffect(() => {
    if (phase === 'signed-out') {
      clear();
      openSecretThread(null);
      clearFriendsTap();
      takeNotificationTap();
      return onNotificationTap(takeNotificationTap);
    }
    if (phase === 'signed-in') {
      const route = () => {
        const tap = takeNotificationTapWithIntent();
        if (tap) openTag(tap.tag, tap.intent);
      };
      route();
      return onNotificationTap(route);
    }
  }, [phase, openTag, clear]);

  return useMemo(
    () => ({ openTag: (tag) => openTag(tag), communityTap: { target, clear } }),
    [openTag, target, clear],
  );
}
