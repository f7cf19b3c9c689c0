import { useEffect, useRef } from 'react';
import type { NotificationDeepLink } from '../../account/notices/useNotificationDeepLink';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { useLatest } from '../../state/hooks/useLatest';
import { hasPerm, type MyPerms, PERM } from '../../vocabulary/community/permissions';
import { followTimeTap, openEvents, type ShellStep } from './shellView';

const mayDecideTime = (perms: MyPerms | undefined): boolean =>
  hasPerm(perms?.community, PERM.APPROVE_LEAVE) || hasPerm(perms?.community, PERM.APPROVE_SCHEDULE);

interface CommunityTapOptions {
  readonly gateway: MobileGateway;
  readonly tap: NotificationDeepLink['communityTap'];
  readonly threadOpen: boolean;
  /** Whether the app has screens for a company's times. */
  readonly hasTimeScreens: boolean;
  change(step: ShellStep): void;
  /** Closes what lies over the time screens. */
  uncover(): void;
}

/** Leads from a tapped notification to what it tells of in a community, as soon as the community is known. */
export function useCommunityTaps(options: CommunityTapOptions): void {
  const { gateway, tap, threadOpen } = options;
  const { target, clear } = tap;
  const latest = useLatest(options);
  const wasOpen = useRef(threadOpen);
  useEffect(() => {
    const opened = threadOpen && !wasOpen.current;
    wasOpen.current = threadOpen;
    // Who has gone on to a conversation meanwhile is not taken away from it.
    if (opened && target && target.kind !== 'event') clear();
  }, [threadOpen, target, clear]);

  const id = target?.communityId ?? '';
  const held = useGatewayValue(gateway, (g) => g.communities.has(id));
  const perms = useGatewayValue(gateway, (g) => g.communityPerms.get(id));
  const loaded = useGatewayValue(gateway, (g) => g.communitiesLoaded);
  useEffect(() => {
    if (!target || (!held && !loaded)) return;
    const { change, uncover, hasTimeScreens } = latest.current;
    if (held && target.kind === 'event') {
      change(openEvents({ communityId: target.communityId, focusEventId: target.eventId }));
    } else if (held && target.kind !== 'event' && hasTimeScreens) {
      change(followTimeTap(target, mayDecideTime(perms)));
      uncover();
    }
    clear();
  }, [target, held, perms, loaded, latest, clear]);
}
