import type { Community } from '../../../vocabulary/community/communities';
import { timeScreens } from '../../neighbours/time';
import type { SelfViewProps } from '../shellContext';
import { openTime, type TimePlace } from '../shellView';

interface TimeViewProps extends SelfViewProps {
  readonly community: Community;
  readonly place: TimePlace;
}

export function TimeView({ shell, selfUserId, community, place }: TimeViewProps) {
  if (!timeScreens) return null;
  const { MyTimeScreen, ApprovalsScreen } = timeScreens;
  const { gateway, change } = shell;
  const { id: communityId } = community;
  const common = { community, selfUserId, gateway, onBack: () => change(openTime(null)) };
  return place.view === 'home' ? (
    <MyTimeScreen key={communityId} {...common} />
  ) : (
    <ApprovalsScreen
      key={communityId}
      {...common}
      focusRequestId={place.focusRequestId ?? null}
      focusIntent={place.focusIntent}
      focusTapSeq={place.tapSeq}
      onOpenMyTime={() => change(openTime({ communityId, view: 'home' }))}
    />
  );
}
