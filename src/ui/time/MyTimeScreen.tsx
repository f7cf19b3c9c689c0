import { useEffect, useState } from 'react';
import { ScrollView, View } from 'react-native';
import type { MobileGateway } from '../../phone/mobileGateway';
import { systemClock } from '../../platform/clock';
import { useMidnightRefresh } from '../../state/hooks/useMidnightRefresh';
import { useMinute } from '../../state/hooks/useMinute';
import { useStore } from '../../state/hooks/useStore';
import { todayNow } from '../../time/approvals/requestCards';
import { createMyTime, type MyTimeState } from '../../time/leave/myTime';
import type { ClearMarks } from '../../time/places/clearMarks';
import type { Community } from '../../vocabulary/community/communities';
import { column } from '../column';
import { ActionButton } from '../controls/ActionButton';
import { createStyles } from '../createStyles';
import { MovingRows } from '../overlays/MovingRows';
import { screenIsCovered } from '../overlays/openOverlays';
import { useSafeInsets } from '../safeArea';
import { space } from '../theme';
import { HintLine } from './kit/HintLine';
import { LiveRegion } from './kit/LiveRegion';
import { AskLeaveSheet } from './leave/AskLeaveSheet';
import { BalanceCard } from './leave/BalanceCard';
import { WorkLocationCard } from './places/WorkLocationCard';
import { RequestsCard } from './requests/RequestsCard';
import { ScreenHead, timeScreen } from './ScreenHead';
import { SickCard } from './sickness/SickCard';
import { useScreenModel } from './useScreenModel';

interface MyTimeScreenProps {
  readonly community: Community;
  readonly gateway: MobileGateway;
  readonly selfUserId: string;
  readonly clearMarks: ClearMarks;
  readonly onBack: () => void;
}

/** A member's own time page. It starts over on a new day, but not while the member is filling in a form. */
export function MyTimeScreen(props: MyTimeScreenProps) {
  const [openedAt, setOpenedAt] = useState(systemClock.now);
  return <MyTimePage key={openedAt} {...props} openedAt={openedAt} onNewDay={setOpenedAt} />;
}

interface DayWatchProps {
  readonly t: MyTimeState;
  readonly openedAt: number;
  /** A form on the page itself is being filled in. */
  readonly isFilling: boolean;
  readonly onNewDay: (now: number) => void;
}

/** Reports a new day in the time zone of the member's schedule, which may begin at any hour of the device's clock. */
function DayWatch({ t, openedAt, isFilling, onNewDay }: DayWatchProps) {
  useMidnightRefresh();
  useMinute();
  const isCovered = useStore(screenIsCovered);
  const now = systemClock.now();
  const isOver = !isCovered && !isFilling && todayNow(t, now) !== todayNow(t, openedAt);
  useEffect(() => {
    if (isOver) onNewDay(systemClock.now());
  }, [isOver, onNewDay]);
  return null;
}

/** The cards about sickness, work locations, leave and the member's requests. */
function MyTimePage(props: MyTimeScreenProps & Omit<DayWatchProps, 't' | 'isFilling'>) {
  const { community, gateway, selfUserId, clearMarks, onBack, openedAt, onNewDay } = props;
  const [t, myTime] = useScreenModel(() => createMyTime(gateway, community, selfUserId, systemClock));
  const [isAsking, setAsking] = useState(false);
  const [isFilling, setFilling] = useState(false);
  const insets = useSafeInsets();
  return (
    <View style={[timeScreen.screen, { paddingTop: insets.top }]}>
      <DayWatch t={t} openedAt={openedAt} isFilling={isFilling} onNewDay={onNewDay} />
      <ScreenHead title="My time" company={community.name} onBack={onBack} />
      {/* The cards grow as records arrive, and may move a button that acts at once under the finger. */}
      <MovingRows style={styles.cards}>
        <ScrollView
          style={column.scroller}
          contentContainerStyle={[timeScreen.cards, { paddingBottom: insets.bottom + space.xl }]}
        >
          <LiveRegion>
            {t.staleAfterRetries && (
              <View style={styles.stale}>
                <HintLine>This may be out of date.</HintLine>
                <ActionButton tone="plain" label="Refresh" onPress={myTime.retry} />
              </View>
            )}
          </LiveRegion>
          <SickCard community={community} t={t} gateway={gateway} onFilling={setFilling} />
          <WorkLocationCard
            community={community}
            selfId={selfUserId}
            t={t}
            gateway={gateway}
            clearMarks={clearMarks}
            onRetry={myTime.retry}
          />
          <BalanceCard t={t} myTime={myTime} onAsk={() => setAsking(true)} />
          <RequestsCard t={t} gateway={gateway} onRetry={myTime.retry} />
        </ScrollView>
      </MovingRows>
      {isAsking && (
        <AskLeaveSheet
          gateway={gateway}
          community={community}
          selfId={selfUserId}
          myTime={myTime}
          onClose={() => setAsking(false)}
        />
      )}
    </View>
  );
}

const styles = createStyles({
  cards: { flex: 1 },
  stale: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
});
