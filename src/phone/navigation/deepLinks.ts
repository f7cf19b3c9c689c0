// Opens what a tapped notification is about, as soon as the person is signed in.
import { type NotificationTag, parseNotificationTag } from '../../account/notifications/notificationTags';
import type { TapStore } from '../../account/notifications/tapStore';
import { timePlaceOf } from '../../time/timeTaps';
import type { MobileGateway } from '../mobileGateway';
import { type Navigation, onThreadOpened } from './navigation';
import { openEvents, openFriends, openNews, openTime, type Step } from './navigationState';

interface DeepLinkHost {
  readonly taps: Pick<TapStore, 'takeNotificationTapWithIntent' | 'onNotificationTap'>;
  readonly gateway: Pick<MobileGateway, 'communities' | 'subscribe'>;
  readonly navigation: Navigation;
}

interface Awaited {
  readonly communityId: string;
  readonly step: () => Step;
  /** The step would close an open conversation. */
  readonly leavesThread: boolean;
}

export function createDeepLinks({ taps, gateway, navigation }: DeepLinkHost) {
  const { lead } = navigation;
  let signedIn = false;
  let tapSeq = 0;
  /** A step that waits until its community is loaded. */
  let awaited: Awaited | null = null;

  const showAwaited = () => {
    const found = awaited;
    if (!found) return;
    const held = gateway.communities.all.has(found.communityId);
    if (!held && !gateway.communities.isLoaded) return;
    awaited = null;
    if (held) lead(found.step());
  };
  const showOnceKnown = (next: Awaited) => {
    awaited = next;
    showAwaited();
  };

  /** Opens what a notification, or a search hit, is about. */
  const openTag = (tag: NotificationTag, intent?: 'approve' | 'decline') => {
    const target = parseNotificationTag(tag);
    switch (target?.kind) {
      case 'dm':
      case 'sdm':
      case 'group':
      case 'channel':
        return lead(openNews(target));
      case 'friends':
        return lead(openFriends('answer'));
      case 'event': {
        const { communityId, eventId } = target;
        const step = () => openEvents({ communityId, focusEventId: eventId });
        return showOnceKnown({ communityId, step, leavesThread: false });
      }
      case 'time':
      case 'mytime': {
        const { communityId } = target;
        const tap = target.kind === 'time' && intent ? { ...target, intent } : target;
        const step = () => openTime(timePlaceOf(tap, gateway.communities.perms.get(communityId), ++tapSeq));
        return showOnceKnown({ communityId, step, leavesThread: true });
      }
      default:
        // Every valid tag is handled above, and the types prove it.
        target satisfies null;
    }
  };

  const route = () => {
    const tap = taps.takeNotificationTapWithIntent();
    // What a person has tapped who signed out since must not open anything for the next one.
    if (tap && signedIn) openTag(tap.tag, tap.intent);
  };

  return {
    openTag,
    services: [
      () => taps.onNotificationTap(route),
      () => gateway.subscribe(showAwaited),
      // A person who has opened a conversation meanwhile stays there.
      () =>
        onThreadOpened(navigation, () => {
          if (awaited?.leavesThread) awaited = null;
        }),
    ],
    setSignedIn(next: boolean): void {
      signedIn = next;
      awaited = null;
      route();
    },
  };
}
