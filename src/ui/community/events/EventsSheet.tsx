import { type ReactNode, useEffect, useRef, useState } from 'react';
import { ScrollView, useWindowDimensions, View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { useAskAgain } from '../../../state/hooks/useAskAgain';
import { useOnForeground } from '../../../state/hooks/useIsForeground';
import type { Community, CommunityEvent, Rsvp } from '../../../vocabulary/community/communities';
import { type EventJoinInput, eventJoinAffordance } from '../../../vocabulary/community/eventCalls';
import { hasPerm, type MyPerms, PERM, resolveMask } from '../../../vocabulary/community/permissions';
import { ActionButton } from '../../controls/ActionButton';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { BottomSheet } from '../../overlays/BottomSheet';
import { MovingRows } from '../../overlays/MovingRows';
import { Text } from '../../Text';
import { colors, iconSize, space, typeScale } from '../../theme';
import { EventCard } from './EventCard';
import { foldAgenda, upcomingEvents } from './eventRules';

const CLOCK_MS = 30_000;
const HEIGHT_SHARE = 0.78;
/** Space kept above the event that the sheet was opened for. */
const FOCUS_GAP = 8;
const NO_SERIES: ReadonlySet<string> = new Set();
const NO_CALL: CallState = { eventCall: null, callBusy: false, joiningEvents: new Map() };

interface CallState extends Pick<EventJoinInput, 'eventCall' | 'callBusy'> {
  /** Events whose call is being joined, by event id. */
  readonly joiningEvents: ReadonlyMap<string, true>;
}

interface EventsSheetProps extends Partial<CallState> {
  readonly community: Community;
  /** Sorted by start; absent until the first list has arrived. */
  readonly events?: readonly CommunityEvent[];
  readonly selfId: string | null;
  /** The event to scroll to. */
  readonly focusEventId: string | null;
  readonly requestEvents: (communityId: string) => void;
  readonly onRsvp: (communityId: string, eventId: string, answer: Rsvp) => void;
  readonly perms: MyPerms | null;
  /** Absent if the app can't make calls. */
  readonly onJoin?: (communityId: string, eventId: string) => void;
  readonly onClose: () => void;
}

/** A community's upcoming events. Has to be mounted anew for each community and each `focusEventId`. */
export function EventsSheet(props: EventsSheetProps) {
  const { community, events, requestEvents, perms, onRsvp, onJoin, ...rest } = props;
  const { id } = community;
  useEffect(() => {
    requestEvents(id);
  }, [id, requestEvents]);
  const { load, retry } = useAskAgain(id, events !== undefined, () => requestEvents(id));
  const [now, setNow] = useState(systemClock.now);
  useEffect(() => systemClock.setTicker(CLOCK_MS, () => setNow(systemClock.now())), []);
  useOnForeground(() => setNow(systemClock.now()));
  return (
    <EventsSheetView
      {...NO_CALL}
      {...rest}
      community={community}
      events={events}
      failed={load === 'failed'}
      now={now}
      canJoinCalls={onJoin !== undefined && hasPerm(resolveMask(perms), PERM.JOIN_CALL)}
      onRetry={retry}
      onRsvp={(eventId, answer) => onRsvp(id, eventId, answer)}
      onJoin={(eventId) => onJoin?.(id, eventId)}
    />
  );
}

interface EventsSheetViewProps
  extends CallState,
    Pick<EventsSheetProps, 'community' | 'events' | 'selfId' | 'focusEventId' | 'onClose'> {
  readonly failed: boolean;
  readonly now: number;
  readonly canJoinCalls: boolean;
  readonly onRetry: () => void;
  readonly onRsvp: (eventId: string, answer: Rsvp) => void;
  readonly onJoin: (eventId: string) => void;
}

function EventsSheetView(props: EventsSheetViewProps) {
  const { community, onClose } = props;
  const { height } = useWindowDimensions();
  return (
    <BottomSheet
      accessibilityLabel={`Events of ${community.name}`}
      sheetStyle={{ height: height * HEIGHT_SHARE }}
      onClose={onClose}
    >
      <View style={styles.head}>
        <Icon name="calendar" size={iconSize.md} color={colors.textDim} />
        <View style={styles.headTexts}>
          <Text role="heading" style={styles.title}>
            Events
          </Text>
          <Text numberOfLines={1} style={styles.community}>
            {community.name}
          </Text>
        </View>
        <IconButton name="close" variant="plain" accessibilityLabel="Close events" onPress={onClose} />
      </View>
      <Agenda {...props} />
    </BottomSheet>
  );
}

function Agenda(props: EventsSheetViewProps) {
  const { events, failed, now, focusEventId, onRetry } = props;
  const upcoming = upcomingEvents(events ?? [], now);
  const focused = upcoming.find(({ id }) => id === focusEventId);
  const { rows, toggleSeries } = useAgenda(upcoming, focused);
  const list = useRef<ScrollView>(null);
  const scrolled = useRef(false);
  const showFocused = (y: number) => {
    if (scrolled.current) return;
    scrolled.current = true;
    list.current?.scrollTo({ y: Math.max(0, y - FOCUS_GAP), animated: false });
  };

  if (failed) {
    return (
      <Middle text="Couldn't load events.">
        <ActionButton label="Try again" onPress={onRetry} />
      </Middle>
    );
  }
  if (!events) return <Middle text="Loading…" />;
  const gone = focusEventId !== null && !focused && (
    <Text style={styles.gone}>That event is no longer on the calendar.</Text>
  );
  if (upcoming.length === 0) {
    return (
      <Middle above={gone} text="Nothing scheduled yet.">
        <Text style={styles.hint}>Events are created from Rozerivu on your computer.</Text>
      </Middle>
    );
  }
  const { canJoinCalls, eventCall, callBusy, joiningEvents } = props;
  return (
    <MovingRows style={styles.list}>
      <ScrollView ref={list} contentContainerStyle={styles.cards}>
        {gone}
        {rows.map((row) => {
          const { event } = row;
          const { id } = event;
          const joining = joiningEvents.has(id);
          return (
            <EventCard
              key={id}
              row={row}
              selfId={props.selfId}
              now={now}
              focused={event === focused}
              onLayout={event === focused ? showFocused : undefined}
              join={eventJoinAffordance({ event, now, canJoinCalls, eventCall, callBusy, joining })}
              onJoin={() => props.onJoin(id)}
              onRsvp={(answer) => props.onRsvp(id, answer)}
              onToggleSeries={toggleSeries}
            />
          );
        })}
      </ScrollView>
    </MovingRows>
  );
}

/** The rows of the list. Unfolds the series that the person opens, and the one that would hide the focused event. */
function useAgenda(upcoming: readonly CommunityEvent[], focused: CommunityEvent | undefined) {
  const [unfolded, setUnfolded] = useState(NO_SERIES);
  const rows = foldAgenda(upcoming, unfolded);
  const toggleSeries = (seriesId: string) => {
    const next = new Set(unfolded);
    if (!next.delete(seriesId)) next.add(seriesId);
    setUnfolded(next);
  };
  // Unfolds it once only: the person may fold it again.
  const [focusMet, setFocusMet] = useState(false);
  if (focused && !focusMet) {
    setFocusMet(true);
    if (focused.seriesId && !rows.some(({ event }) => event === focused)) toggleSeries(focused.seriesId);
  }
  return { rows, toggleSeries };
}

interface MiddleProps {
  readonly text: string;
  readonly above?: ReactNode;
  readonly children?: ReactNode;
}

const Middle = ({ text, above, children }: MiddleProps) => (
  <View style={styles.middle}>
    {above}
    <Text role="status" style={styles.state}>
      {text}
    </Text>
    {children}
  </View>
);

const styles = createStyles({
  head: { flexDirection: 'row', alignItems: 'center', gap: space.md, paddingHorizontal: space.sm },
  headTexts: { flex: 1, minWidth: 0 },
  title: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700' },
  community: { color: colors.textFaint, fontSize: typeScale.meta },
  list: { flex: 1, marginTop: space.md },
  cards: { gap: space.sm, paddingBottom: space.lg },
  gone: { color: colors.warning, fontSize: typeScale.body, textAlign: 'center', paddingVertical: space.xs },
  middle: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: space.md, padding: space.xl },
  state: { color: colors.textDim, fontSize: typeScale.title, textAlign: 'center' },
  hint: { color: colors.textFaint, fontSize: typeScale.body, textAlign: 'center' },
});
