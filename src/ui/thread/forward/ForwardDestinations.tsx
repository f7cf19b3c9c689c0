import { type Ref, useEffect, useMemo, useRef, useState } from 'react';
import {
  ActivityIndicator,
  FlatList,
  Pressable,
  ScrollView,
  type ScrollViewProps,
  useWindowDimensions,
  View,
} from 'react-native';
import { focusView } from '../../../platform/input/focus';
import { refOf } from '../../../vocabulary/chat/places';
import { Avatar } from '../../controls/Avatar';
import { SearchField } from '../../controls/SearchField';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { NewlyShown } from '../../overlays/NewlyShown';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';
import { type ForwardDestination, filterForwardDestinations } from './forwarding';

/** Maximum height of the list, as a part of the window's. */
const LIST_SHARE = 0.34;
const FACE = 32;

interface ForwardDestinationsProps {
  readonly destinations: readonly ForwardDestination[];
  readonly onConfirm: (destination: ForwardDestination) => void;
  readonly busyRef: string | null;
  readonly hadProblem: boolean;
}

export function ForwardDestinations({
  destinations,
  busyRef,
  hadProblem,
  onConfirm,
}: ForwardDestinationsProps) {
  const [query, setQuery] = useState('');
  const { height } = useWindowDimensions();
  const found = useMemo(() => filterForwardDestinations(destinations, query), [destinations, query]);
  const busyRow = useRef<View>(null);
  const problemBefore = useRef(false);
  useEffect(() => {
    // The button that was pressed has gone, so a screen reader would lose its place.
    if (busyRef !== null && problemBefore.current) focusView(busyRow.current);
    problemBefore.current = hadProblem;
  }, [busyRef, hadProblem]);

  if (destinations.length === 0) {
    return <Text style={styles.nothing}>Nowhere to forward this — add a friend first.</Text>;
  }
  return (
    <>
      <SearchField
        placeholder="Search conversations"
        value={query}
        onChange={setQuery}
        testID="forward-search"
      />
      <FlatList
        testID="forward-destinations"
        renderScrollComponent={(props) => <Scroller {...props} />}
        nestedScrollEnabled
        keyboardShouldPersistTaps="handled"
        style={[styles.list, { maxHeight: Math.round(LIST_SHARE * height) }]}
        data={found}
        extraData={busyRef}
        keyExtractor={({ place }) => refOf(place)}
        ListEmptyComponent={<Text style={styles.nothing}>No conversation matches “{query.trim()}”.</Text>}
        renderItem={({ item: destination }) => {
          const busy = refOf(destination.place) === busyRef;
          return (
            <Destination
              ref={busy ? busyRow : undefined}
              destination={destination}
              busy={busy}
              blocked={busyRef !== null}
              onPress={() => onConfirm(destination)}
            />
          );
        }}
      />
    </>
  );
}

/** A tap on a row sends the message at once. The second half of a slow double tap on "Forward" must not, but may scroll. */
const Scroller = ({ children, ...props }: ScrollViewProps) => (
  <ScrollView {...props}>
    <NewlyShown question>{children}</NewlyShown>
  </ScrollView>
);

const KIND_WORD = { dm: 'Direct message', group: 'Group', channel: 'Channel' } as const;

function spokenDestination({ place, name, subtitle }: ForwardDestination, busy: boolean): string {
  const word = KIND_WORD[place.kind];
  let label = `${word}, ${name}`;
  if (subtitle)
    label = place.kind === 'channel' ? `${word} ${name} in ${subtitle}` : `${word} ${name}, ${subtitle}`;
  return busy ? `${label}, forwarding the attachments` : label;
}

interface DestinationProps {
  readonly ref?: Ref<View>;
  readonly destination: ForwardDestination;
  readonly busy: boolean;
  /** A message is being forwarded, to this destination or another. */
  readonly blocked: boolean;
  readonly onPress: () => void;
}

function Destination({ ref, destination, busy, blocked, onPress }: DestinationProps) {
  const { name, avatarUrl, avatarAccent } = destination;
  const { kind, id } = destination.place;
  const subtitle = busy ? 'Forwarding the attachments…' : destination.subtitle;
  return (
    <Pressable
      ref={ref}
      role="button"
      aria-label={spokenDestination(destination, busy)}
      aria-disabled={blocked}
      aria-busy={busy}
      testID={`forward-dest-${refOf(destination.place)}`}
      onPress={() => blocked || onPress()}
      style={({ pressed }) => [
        styles.row,
        pressed && !blocked && styles.rowPressed,
        blocked && !busy && styles.rowOff,
      ]}
    >
      {kind === 'dm' ? (
        <Avatar size={FACE} name={name} userId={id} avatarUrl={avatarUrl} accent={avatarAccent} />
      ) : (
        <View style={styles.plate}>
          <Icon name={kind === 'channel' ? 'hash' : 'friends'} size={iconSize.sm} color={colors.textDim} />
        </View>
      )}
      <View style={styles.rowLines}>
        <Text numberOfLines={1} style={styles.name}>
          {name}
        </Text>
        {subtitle ? (
          <Text numberOfLines={1} style={styles.subtitle}>
            {subtitle}
          </Text>
        ) : null}
      </View>
      {busy && <ActivityIndicator size="small" color={colors.accentText} />}
    </Pressable>
  );
}

const styles = createStyles({
  nothing: { paddingVertical: space.md, color: colors.textDim, fontSize: typeScale.bodyLg },
  list: { flexGrow: 0 },
  row: {
    minHeight: 52,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.xs,
    borderRadius: radius.sm,
    // The scroller would cut off an outline outside the row.
    outlineOffset: -2,
  },
  rowPressed: { backgroundColor: colors.bgElevated },
  rowOff: { opacity: 0.4 },
  plate: {
    width: FACE,
    height: FACE,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: FACE / 2,
    backgroundColor: colors.bgElevated,
  },
  rowLines: { flex: 1, gap: 1 },
  name: { color: colors.text, fontSize: typeScale.title },
  subtitle: { color: colors.textFaint, fontSize: typeScale.meta },
});
