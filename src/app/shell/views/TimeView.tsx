import { useCallback } from 'react';
import { closeTime, openTime, settleTimeTap } from '../../../phone/navigation/navigationState';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { lazyCode } from '../../../state/lazyCode';
import type { TimePlace } from '../../../time/timeTaps';
import { LazyScreen } from '../../../ui/controls/LazyScreen';
import type { Community } from '../../../vocabulary/community/communities';

const timeScreens = lazyCode(() => import('../../../ui/time/screens'));

interface TimeViewProps {
  readonly selfUserId: string;
  readonly place: TimePlace;
}

/** A screen about the working time of a company. */
export function TimeView({ selfUserId, place }: TimeViewProps) {
  const community = useGatewayValue(usePhone().gateway, (g) => g.communities.all.get(place.communityId));
  return community ? <TimeScreen selfUserId={selfUserId} place={place} community={community} /> : null;
}

function TimeScreen({ selfUserId, place, community }: TimeViewProps & { readonly community: Community }) {
  const { gateway, navigation, clearMarks } = usePhone();
  const onBack = () => navigation.go(closeTime);
  const onDecide = useCallback(() => navigation.go(settleTimeTap), [navigation]);
  const shared = { community, gateway, selfUserId, onBack };
  return (
    <LazyScreen from={timeScreens}>
      {({ ApprovalsScreen, MyTimeScreen }) =>
        place.view === 'approvals' ? (
          <ApprovalsScreen
            {...shared}
            focusRequestId={place.focusRequestId}
            focusIntent={place.focusIntent}
            focusTapSeq={place.tapSeq}
            onDecide={onDecide}
            onOpenMyTime={() => navigation.go(openTime({ communityId: community.id, view: 'home' }))}
          />
        ) : (
          <MyTimeScreen {...shared} clearMarks={clearMarks} />
        )
      }
    </LazyScreen>
  );
}
