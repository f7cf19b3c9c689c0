// Takes the person where a tapped notification points, as soon as they are signed in.
import { type NotificationTag, parseNotificationTag } from '../../account/notices/notificationTags';
import type { TapStore } from '../../account/notices/tapStore';
import type { MobileGateway } from '../mobileGateway';
import type { Navigation } from './navigation';
import { type EventsSheetFocus, openEvents, openFriends, openThread } from './whereabouts';

interface DeepLinkHost {
  readonly taps: Pick<TapStore, 'takeNotificationTap' | 'onNotificationTap'>;
  readonly gateway: Pick<MobileGateway, 'communities' | 'communitiesLoaded' | 'subscribe'>;
  readonly navigation: Navigation;
}

export function createDeepLinks({ taps, gateway, navigation }: DeepLinkHost) {
  const { lead } = navigation;
  let signedIn = false;
  /** Waits until its community is known. */
  let event: EventsSheetFocus | null = null;

  const showEvent = () => {
    const found = event;
    const held = found !== null && gateway.communities.has(found.communityId);
    if (!held && !gateway.communitiesLoaded) return;
    event = null;
    if (held) lead(openEvents(found));
  };

  /** Opens what a notification, or a search hit, is about. */
  const openTag = (tag: NotificationTag) => {
    const target = parseNotificationTag(tag);
    switch (target?.kind) {
      case 'dm':
      case 'sdm':
      case 'group':
      case 'channel':
        return lead(openThread(target));
      case 'friends':
        return lead(openFriends('answer'));
      case 'event':
        event = { communityId: target.communityId, focusEventId: target.eventId };
        return showEvent();
    }
  };

  const route = () => {
    const tag = taps.takeNotificationTap();
    // What somebody tapped who has signed out is nobody else's business.
    if (tag && signedIn) openTag(tag);
  };

  return {
    openTag,
    services: [() => taps.onNotificationTap(route), () => gateway.subscribe(showEvent)],
    setSignedIn(next: boolean): void {
      signedIn = next;
      event = null;
      route();
    },
  };
}
