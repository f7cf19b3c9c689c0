import { useCallback, useEffect, useRef, useState } from 'react';
import { ScrollView, View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { systemClock } from '../../../platform/clock';
import { useMidnightRefresh } from '../../../state/hooks/useMidnightRefresh';
import { useMinute } from '../../../state/hooks/useMinute';
import { createApprovals, type DecideIntent } from '../../../time/approvals/approvals';
import { HOURS_OFFLINE } from '../../../time/hours/hoursEditorRules';
import { createTimePresses } from '../../../time/requestPresses';
import type { Community } from '../../../vocabulary/community/communities';
import { type CalendarDay, dayKey } from '../../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../../vocabulary/dates/timeLabels';
import { column } from '../../column';
import { ActionButton } from '../../controls/ActionButton';
import { useConnectionWait } from '../../controls/connectionWait';
import { createStyles } from '../../createStyles';
import { NewlyShown } from '../../overlays/NewlyShown';
import { useSafeInsets } from '../../safeArea';
import { space } from '../../theme';
import { Card } from '../kit/Card';
import { HintLine } from '../kit/HintLine';
import { LiveRegion } from '../kit/LiveRegion';
import { LoadState } from '../kit/LoadState';
import { Why } from '../kit/Why';
import { NearRow } from '../NearRow';
import { ScreenHead, timeScreen } from '../ScreenHead';
import { useScreenModel } from '../useScreenModel';
import { DecideRow } from './DecideRow';

interface ApprovalsScreenProps {
  readonly community: Community;
  readonly gateway: MobileGateway;
  readonly selfUserId: string;
  /** The request that a notification pointed at. */
  readonly focusRequestId?: string | undefined;
  /** The button pressed in the notification. */
  readonly focusIntent?: DecideIntent | undefined;
  /** Changes with each tap on a notification. */
  readonly focusTapSeq?: number | undefined;
  /** The person decides a request, so the notification has done its job. */
  readonly onDecide: () => void;
  readonly onBack: () => void;
  readonly onOpenMyTime: () => void;
}

/** As many as fill the screen. */
const FIRST_SHOWN = 5;
const ROW_HEIGHT = 300;

/** Reads today's date each time: after New Year, days of the old year are shown with their year. */
const labelFor = (day: CalendarDay) => calendarDayLabel(day, dayKey(systemClock.now()));

/** The requests that wait for an approver's decision. */
export function ApprovalsScreen(props: ApprovalsScreenProps) {
  const { community, gateway, selfUserId, focusRequestId, focusIntent, focusTapSeq } = props;
  const [shown, approvals] = useScreenModel(() =>
    createApprovals(gateway, community, selfUserId, labelFor, systemClock),
  );
  const [presses] = useState(() => createTimePresses(gateway, community.id));
  // Keeps lines such as "asked 2 days ago" up to date.
  useMinute();
  const today = useMidnightRefresh();
  // biome-ignore lint/correctness/useExhaustiveDependencies: as the screen opens, and again on each new day
  useEffect(() => approvals.renew(), [approvals, today]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each tap counts, also on the same request
  useEffect(() => {
    if (focusRequestId) approvals.focus(focusRequestId, focusIntent);
  }, [approvals, focusRequestId, focusIntent, focusTapSeq]);

  const insets = useSafeInsets();
  const isWaiting = useConnectionWait();
  const list = useRef<ScrollView>(null);
  const content = useRef<View>(null);
  const reveal = useCallback((row: View) => {
    if (!content.current) return;
    row.measureLayout(content.current, (_x, y) =>
      list.current?.scrollTo({ y: Math.max(0, y - space.lg), animated: false }),
    );
  }, []);

  const { rows, armed, gone, held, loaded, failed, focusedId, typeName, offline } = shown;
  /** How many requests have gone because they were decided on this screen. */
  const [decided, setDecided] = useState(0);
  const noteDecided = useCallback(() => setDecided((count) => count + 1), []);
  /** Changes with them, and as a notification asks for a decision. */
  const question = [armed?.requestId, armed?.intent, decided].join(' ');
  return (
    <View style={[timeScreen.screen, { paddingTop: insets.top }]}>
      <ScreenHead title="Approvals" company={community.name} onBack={props.onBack} />
      {gone && focusRequestId && (
        <View style={styles.gone}>
          <Why>
            That isn’t waiting for you here — it was decided or withdrawn, it’s your own, or it’s about
            someone’s absence, to see on Rozerivu on your computer.
          </Why>
          <ActionButton tone="plain" label="Open My time" onPress={props.onOpenMyTime} />
        </View>
      )}
      <ScrollView ref={list} style={column.scroller} keyboardShouldPersistTaps="handled">
        <View ref={content} style={[timeScreen.cards, { paddingBottom: insets.bottom + space.xl }]}>
          <Card title="Waiting for you">
            <LiveRegion>
              {rows.length === 0 && loaded && <HintLine>Nothing is waiting for you.</HintLine>}
              {rows.length > 0 && isWaiting && <Why>{HOURS_OFFLINE}</Why>}
            </LiveRegion>
            {(!held || (rows.length === 0 && !loaded)) && (
              <LoadState offline={offline} failed={failed} what="The requests" onRetry={approvals.retry} />
            )}
            {rows.length > 0 && (
              // A second tap must not decide the next request, which has moved under the finger.
              <NewlyShown question={question} style={styles.rows}>
                {rows.map((row, i) => (
                  <NearRow
                    key={`${row.item.kind} ${row.item.id}`}
                    height={ROW_HEIGHT}
                    text={row.who}
                    atOnce={i < FIRST_SHOWN || row.item.id === focusedId}
                  >
                    <DecideRow
                      row={row}
                      tap={row.item.id === focusedId ? (focusTapSeq ?? 0) : null}
                      offline={offline}
                      armed={armed?.requestId === row.item.id ? armed.intent : undefined}
                      typeName={typeName}
                      labelFor={labelFor}
                      gateway={gateway}
                      presses={presses}
                      onDisarm={approvals.disarm}
                      onDecide={props.onDecide}
                      onDecided={noteDecided}
                      reveal={reveal}
                    />
                  </NearRow>
                ))}
              </NewlyShown>
            )}
          </Card>
        </View>
      </ScrollView>
    </View>
  );
}

const styles = createStyles({
  gone: { alignItems: 'flex-start', gap: space.sm, padding: space.md },
  rows: { gap: space.sm },
});
