/*
 * Draws the sheet that previews a message and lets the person pick one conversation to forward it
 * to. It sends nothing itself: presses go out through the callbacks, and progress comes back in
 * `sending`. A busy state marks one row and blocks the whole list, while a problem adds a panel
 * with the ways to go on. The search text is kept beside the list, so it survives those changes.
 */
import { type Ref, useEffect, useMemo, useRef, useState } from 'react';
import {
  ActivityIndicator,
  Pressable,
  ScrollView,
  StyleSheet,
  useWindowDimensions,
  View,
} from 'react-native';
import { focusView } from '../../../platform/announce';
import { forwardImagesNote } from '../../../vocabulary/forwarding';
import { plural } from '../../../vocabulary/plural';
import { ActionButton } from '../../ActionButton';
import { Avatar } from '../../Avatar';
import type { ForwardSubject } from '../../conversation/threadTypes';
import { HitArea } from '../../HitArea';
import { Icon } from '../../Icon';
import { KeyboardSheetOverlay } from '../../keyboard/KeyboardSheetOverlay';
import { SearchField } from '../../SearchField';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';
import { FORWARD_LABEL, type ForwardDestination, filterForwardDestinations } from './forwarding';
import type { ForwardSendState } from './usePhoneForwardSend';

/**
 * Part of the window's height that the list may take at most: in a window 800 high, 0.34 × 800 =
 * 272.
 */
const LIST_SHARE = 0.34;

interface ForwardSheetProps {
  readonly subject: ForwardSubject;
  readonly destinations: readonly ForwardDestination[];
  /** The server takes forwarded attachments. */
  readonly carriesMedia: boolean;
  /**
   * Left out, it counts as idle: no row is busy and no problem is shown.
   */
  readonly sending?: ForwardSendState;
  readonly onConfirm: (destination: ForwardDestination) => void;
  readonly onRetry: () => void;
  readonly onSendWithout: () => void;
  readonly onClose: () => void;
}

const IDLE: ForwardSendState = { kind: 'idle' };

/** Shows the message once more, and asks where it should go. */
export function ForwardSheet(props: ForwardSheetProps) {
  const { subject, destinations, carriesMedia, sending = IDLE, onClose } = props;
  // Undefined means there is nothing to tell, and the warning line is then left out.
  const note = forwardImagesNote({
    attachments: subject.attachments.length,
    priorDropped: subject.priorDropped,
    carries: carriesMedia,
  });
  // `busyRef` and `hadProblem` both come from the one `sending.kind`, so they are never set
  // together. The list relies on this to notice the step from a problem to a new attempt.
  return (
    <KeyboardSheetOverlay onClose={onClose}>
      <View style={styles.sheet}>
        <View style={styles.header}>
          <Text role="heading" style={styles.title}>
            Forward message
          </Text>
          <Pressable
            role="button"
            aria-label="Close"
            testID="forward-close"
            onPress={onClose}
            style={({ pressed }) => pressed && styles.pressed}
          >
            <HitArea x={13} y={13} />
            <Icon name="close" size={iconSize.md} color={colors.textDim} />
          </Pressable>
        </View>
        <Preview subject={subject} carriesMedia={carriesMedia} />
        {note !== undefined && (
          <Text testID="forward-attachment-warning" style={styles.warning}>
            {note}
          </Text>
        )}
        {sending.kind === 'problem' && <Problem {...props} problem={sending} />}
        <Destinations
          destinations={destinations}
          busyRef={sending.kind === 'busy' ? sending.destRef : null}
          hadProblem={sending.kind === 'problem'}
          onConfirm={props.onConfirm}
        />
      </View>
    </KeyboardSheetOverlay>
  );
}

/**
 * A `plain` subject gets no line naming its author, and a body of nothing but blanks is left out.
 * Attachments are counted only when they will be carried along; otherwise the note under the
 * preview has to speak for them.
 */
function Preview({ subject, carriesMedia }: Pick<ForwardSheetProps, 'subject' | 'carriesMedia'>) {
  const { plain, authorName, body, attachments } = subject;
  return (
    <View style={styles.preview}>
      {!plain && (
        <View style={styles.previewLine}>
          <Icon name="forward" size={13} color={colors.textFaint} />
          <Text numberOfLines={1} style={styles.previewNote}>
            {FORWARD_LABEL} {authorName}
          </Text>
        </View>
      )}
      {body.trim() !== '' && (
        <Text numberOfLines={3} style={styles.body}>
          {body}
        </Text>
      )}
      {carriesMedia && attachments.length > 0 && (
        <View style={styles.previewLine}>
          <Icon name="paperclip" size={13} color={colors.textFaint} />
          <Text style={styles.previewNote}>{plural(attachments.length, 'attachment')}</Text>
        </View>
      )}
    </View>
  );
}

interface ProblemProps extends Pick<ForwardSheetProps, 'onRetry' | 'onSendWithout'> {
  readonly problem: Extract<ForwardSendState, { kind: 'problem' }>;
}

/**
 * Either button can appear without the other, and with neither only the text is left. The second
 * label follows the count: 1 gives "Forward without it", 2 gives "Forward without them".
 */
function Problem({ problem: { text, retryable, without }, onRetry, onSendWithout }: ProblemProps) {
  return (
    <View testID="forward-problem" style={styles.problem}>
      <Text role="alert" style={styles.problemText}>
        {text}
      </Text>
      {(retryable || without) && (
        <View style={styles.problemButtons}>
          {retryable && <ActionButton label="Try again" testID="forward-retry" onPress={onRetry} />}
          {without && (
            <ActionButton
              tone="plain"
              label={`Forward without ${without.count === 1 ? 'it' : 'them'}`}
              testID="forward-without"
              onPress={onSendWithout}
            />
          )}
        </View>
      )}
    </View>
  );
}

interface DestinationsProps extends Pick<ForwardSheetProps, 'destinations' | 'onConfirm'> {
  /**
   * The `ref` of the destination being sent to, or null while nothing is under way.
   */
  readonly busyRef: string | null;
  readonly hadProblem: boolean;
}

/**
 * Filters the destinations by the typed text and passes each row its share of the sending state.
 * An empty list of destinations and a search without a match are told apart, each with its own
 * sentence.
 */
function Destinations({ destinations, busyRef, hadProblem, onConfirm }: DestinationsProps) {
  const [query, setQuery] = useState('');
  const { height } = useWindowDimensions();
  const found = useMemo(() => filterForwardDestinations(destinations, query), [destinations, query]);
  // Attached to the busy row only, so it is empty while nothing is being sent or while the search
  // hides that row.
  const busyRow = useRef<View>(null);
  // What `hadProblem` was when the effect last ran. It is a ref because changing it must not draw
  // the list again.
  const problemBefore = useRef(false);
  // With a problem on screen the ref becomes true. A retry then sets `busyRef` and clears
  // `hadProblem`, and the effect, still finding true, moves the focus to the busy row. A first
  // attempt from idle finds false and leaves the focus alone.
  useEffect(() => {
    // The button that was pressed is gone, and with it the screen reader's place.
    if (busyRef !== null && problemBefore.current) focusView(busyRow.current);
    // Must come after the check above, which needs the earlier value.
    problemBefore.current = hadProblem;
  }, [busyRef, hadProblem]);

  // This return stands below the hooks because React needs them to run in the same order on every
  // render, also when the list goes from empty to filled.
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
      <ScrollView
        testID="forward-destinations"
        nestedScrollEnabled
        keyboardShouldPersistTaps="handled"
        style={[styles.list, { maxHeight: Math.round(LIST_SHARE * height) }]}
      >
        {found.length === 0 && <Text style={styles.nothing}>No conversation matches “{query.trim()}”.</Text>}
        {found.map((destination) => {
          // Only the matching row is busy, but all rows are blocked as soon as `busyRef` is set,
          // so a second forward can't be started from the list meanwhile.
          const busy = destination.ref === busyRef;
          return (
            <Destination
              key={destination.ref}
              ref={busy ? busyRow : undefined}
              destination={destination}
              busy={busy}
              blocked={busyRef !== null}
              onPress={() => onConfirm(destination)}
            />
          );
        })}
      </ScrollView>
    </>
  );
}

/**
 * Looked up by a destination's `kind`, so a new kind needs its word here too.
 */
const KIND_WORD = { dm: 'Direct message', group: 'Group', channel: 'Channel' } as const;

/**
 * Builds what a screen reader says for a row. A channel "general" with the subtitle "Book club"
 * gives "Channel general in Book club"; a group "Climbers" with the subtitle "5 members" gives
 * "Group Climbers, 5 members", and without one "Group, Climbers". The subtitle is the
 * destination's own, even while the row shows its progress text instead.
 */
function spokenDestination({ kind, name, subtitle }: ForwardDestination, busy: boolean): string {
  const word = KIND_WORD[kind];
  let label = `${word}, ${name}`;
  if (subtitle)
    label = kind === 'channel' ? `${word} ${name} in ${subtitle}` : `${word} ${name}, ${subtitle}`;
  return busy ? `${label}, forwarding the attachments` : label;
}

interface DestinationProps {
  readonly ref?: Ref<View>;
  readonly destination: ForwardDestination;
  readonly busy: boolean;
  /** A forward is on its way, here or to another. */
  readonly blocked: boolean;
  readonly onPress: () => void;
}

/**
 * A blocked row swallows the press itself and is marked only with `aria-disabled`. It is not given
 * `disabled`, so the busy row is still an enabled control when `Destinations` moves the focus to
 * it.
 */
function Destination({ ref, destination, busy, blocked, onPress }: DestinationProps) {
  const { kind, id, name, avatarUrl, avatarAccent } = destination;
  // While busy, the progress text takes the subtitle's place, and also appears on a row that had
  // none.
  const subtitle = busy ? 'Forwarding the attachments…' : destination.subtitle;
  return (
    <Pressable
      ref={ref}
      role="button"
      aria-label={spokenDestination(destination, busy)}
      aria-disabled={blocked}
      aria-busy={busy}
      testID={`forward-dest-${destination.ref}`}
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

/**
 * Size of both the avatar and the round plate, so names line up across kinds. It has to stand
 * above `styles`, which reads it as the module loads.
 */
const FACE = 32;

/**
 * `flexGrow` 0 keeps the list as low as its rows, up to the `maxHeight` set while drawing. The
 * plate's radius of 32 / 2 = 16 makes it a circle, and `rowOff` dims the blocked rows but not the
 * busy one.
 */
const styles = StyleSheet.create({
  sheet: {
    width: '100%',
    maxWidth: 560,
    alignSelf: 'center',
    gap: space.md,
    padding: space.lg,
    borderRadius: 18,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    backgroundColor: colors.bg,
  },
  header: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
  title: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700' },
  pressed: { opacity: 0.6 },
  preview: { gap: space.xs, padding: space.md, borderRadius: radius.md, backgroundColor: colors.bgElevated },
  previewLine: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  previewNote: { flexShrink: 1, color: colors.textFaint, fontSize: typeScale.meta },
  body: { color: colors.text, fontSize: typeScale.bodyLg, lineHeight: 20 },
  warning: { color: colors.warning, fontSize: typeScale.body },
  problem: { gap: 10, padding: space.md, borderRadius: radius.md, backgroundColor: colors.bgElevated },
  problemText: { color: colors.text, fontSize: typeScale.body, lineHeight: 18 },
  problemButtons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
  nothing: { paddingVertical: space.md, color: colors.textDim, fontSize: typeScale.bodyLg },
  list: { flexGrow: 0 },
  row: {
    minHeight: 52,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.xs,
    borderRadius: radius.sm,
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
