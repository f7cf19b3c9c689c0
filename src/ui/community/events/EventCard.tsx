import { Pressable, View } from 'react-native';
import type { CommunityEvent, Rsvp } from '../../../vocabulary/community/communities';
import {
  type EventJoinAffordance,
  eventWhenLabel,
  isEventMarker,
  JOINING_LABEL,
  REJOIN_WHY,
} from '../../../vocabulary/community/eventCalls';
import { dayKey } from '../../../vocabulary/dates/calendar';
import { timeElsewhereLabel } from '../../../vocabulary/dates/timeLabels';
import { MAX_PEERS_PER_ROOM } from '../../../vocabulary/limits';
import { Choice } from '../../controls/Choice';
import { FoldedText, useFold } from '../../controls/FoldedText';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text, WrittenText } from '../../Text';
import { chipTones, colors, iconSize, radius, space, touch, typeScale } from '../../theme';
import { type AgendaRow, eventCountdown, eventPhase, goingCount, myRsvp, RSVP_CHOICES } from './eventRules';
import { repeatRuleLabel } from './repeatRules';

/** Lines of an event's description that the list shows before "Show more". */
const DESCRIPTION_LINES = 4;

interface EventCardProps {
  readonly row: AgendaRow;
  readonly selfId: string | null;
  readonly now: number;
  /** The sheet was opened to show this event. */
  readonly focused: boolean;
  /** Told the card's vertical position in the list. */
  readonly onLayout?: (y: number) => void;
  readonly join: EventJoinAffordance;
  readonly onJoin: () => void;
  readonly onRsvp: (answer: Rsvp) => void;
  readonly onToggleSeries: (seriesId: string) => void;
}

export function EventCard(props: EventCardProps) {
  const { row, selfId, now, focused, onLayout, join, onJoin, onRsvp, onToggleSeries } = props;
  const { event } = row;
  const { title, description, live, ringing, visibility, allDay, timezone } = event;
  const when = [
    eventWhenLabel(event, dayKey(now)),
    !allDay && timezone && timeElsewhereLabel(event.startsAt, timezone),
    eventCountdown(event, now),
  ];
  return (
    <View
      onLayout={onLayout && (({ nativeEvent }) => onLayout(nativeEvent.layout.y))}
      style={[styles.card, focused && styles.focused]}
    >
      <View style={styles.head}>
        <WrittenText role="heading" aria-level={2} style={styles.title}>
          {title}
        </WrittenText>
        {live && (
          <View style={[styles.chip, styles.live]}>
            <Text style={[styles.chipText, styles.liveText]}>Live</Text>
          </View>
        )}
      </View>
      {(visibility === 'invitees' || ringing) && (
        <View style={styles.chips}>
          {visibility === 'invitees' && <Chip text="Private" />}
          {ringing && <Chip text="Alerts" bell />}
        </View>
      )}
      <Text style={styles.when}>{when.filter(Boolean).join(' · ')}</Text>
      <RepeatLine event={event} />
      {description !== '' && <Description text={description} />}
      <EventJoinRow event={event} join={join} onJoin={onJoin} />
      <Text style={styles.dim}>{goingLine(event)}</Text>
      {eventPhase(event, now) !== 'over' && <Answers event={event} selfId={selfId} onRsvp={onRsvp} />}
      <SeriesFold row={row} onToggle={onToggleSeries} />
    </View>
  );
}

function Description({ text }: { readonly text: string }) {
  const fold = useFold(DESCRIPTION_LINES, 19);
  return (
    <FoldedText fold={fold} style={styles.description}>
      {text}
    </FoldedText>
  );
}

const Chip = ({ text, bell = false }: { text: string; bell?: boolean }) => (
  <View style={styles.chip}>
    {bell && <Icon name="bell" size={12} color={chipTones.neutral.fg} />}
    <Text style={styles.chipText}>{text}</Text>
  </View>
);

function RepeatLine({ event: { recurrence = 'none', repeat, detached } }: { event: CommunityEvent }) {
  if (recurrence === 'none') return null;
  const rule = repeatRuleLabel(repeat) ?? 'Repeats — update Rozerivu to see the schedule';
  return <Text style={styles.dim}>{detached ? `${rule} · moved on its own` : rule}</Text>;
}

function goingLine(event: CommunityEvent): string {
  const going = goingCount(event);
  const tooMany = !isEventMarker(event) && going > MAX_PEERS_PER_ROOM;
  return `${going} going${tooMany ? ` — more than a call holds (${MAX_PEERS_PER_ROOM})` : ''}`;
}

interface EventJoinRowProps {
  readonly event: CommunityEvent;
  readonly join: EventJoinAffordance;
  readonly onJoin: () => void;
}

/** The button that joins the event's call, or why it can't be joined. */
function EventJoinRow({ event, join, onJoin }: EventJoinRowProps) {
  if (join === 'hidden') return null;
  if (join === 'here') {
    return (
      <Text role="status" style={styles.here}>
        You’re in this call
      </Text>
    );
  }
  if (join === 'busy') {
    return <Text style={styles.dim}>You’re in another call — leave it to join this one.</Text>;
  }
  const joining = join === 'joining';
  const texts = {
    joining: JOINING_LABEL,
    rejoin: 'Rejoin',
    join: event.live ? 'Join — in progress' : 'Join',
  };
  return (
    <Pressable
      role="button"
      aria-label={join === 'rejoin' ? REJOIN_WHY : undefined}
      aria-busy={joining}
      // Not `disabled`, which would take the focus away.
      onPress={joining ? undefined : onJoin}
      style={({ pressed }) => [styles.join, (joining || pressed) && styles.faded]}
    >
      <Icon name="phone" size={iconSize.sm} color={colors.onAccent} />
      <Text style={styles.joinText}>{texts[join]}</Text>
    </Pressable>
  );
}

type AnswersProps = Pick<EventCardProps, 'selfId' | 'onRsvp'> & { readonly event: CommunityEvent };

function Answers({ event, selfId, onRsvp }: AnswersProps) {
  const answer = myRsvp(event, selfId);
  return (
    <View
      role="radiogroup"
      aria-label={`Your answer for ${event.title}, ${eventWhenLabel(event)}`}
      style={styles.answers}
    >
      {RSVP_CHOICES.map(({ value, label }) => {
        const chosen = value === answer;
        // The server can change an answer but not remove it.
        const choose = () => {
          if (!chosen) onRsvp(value);
        };
        return <Choice key={value} wide label={label} on={chosen} onPress={choose} />;
      })}
    </View>
  );
}

interface SeriesFoldProps {
  readonly row: AgendaRow;
  readonly onToggle: (seriesId: string) => void;
}

function SeriesFold({ row: { event, hidden, unfolded }, onToggle }: SeriesFoldProps) {
  const { seriesId } = event;
  if (!seriesId || (hidden === 0 && !unfolded)) return null;
  return (
    <Pressable
      role="button"
      aria-expanded={unfolded}
      onPress={() => onToggle(seriesId)}
      style={({ pressed }) => [styles.fold, pressed && styles.faded]}
    >
      <Text style={styles.foldText}>
        {unfolded ? 'Show only the next one' : `+${hidden} more in this series`}
      </Text>
    </Pressable>
  );
}

const styles = createStyles({
  card: {
    gap: space.sm,
    padding: space.md,
    borderRadius: radius.md,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: colors.bgElevated,
  },
  focused: { borderColor: colors.accent },
  head: { flexDirection: 'row', alignItems: 'flex-start', gap: space.sm },
  title: { flex: 1, color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700', lineHeight: 21 },
  chips: { flexDirection: 'row', gap: space.sm },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.xs,
    paddingVertical: 2,
    paddingHorizontal: space.sm,
    borderRadius: radius.pill,
    backgroundColor: chipTones.neutral.bg,
  },
  chipText: { color: chipTones.neutral.fg, fontSize: typeScale.micro, fontWeight: '600' },
  live: { backgroundColor: colors.success },
  liveText: { color: colors.onAccent, fontWeight: '700' },
  when: { color: colors.text, fontSize: typeScale.body, lineHeight: 18 },
  dim: { color: colors.textDim, fontSize: typeScale.meta, lineHeight: 17 },
  description: { color: colors.textDim, fontSize: typeScale.body },
  here: { color: colors.successText, fontSize: typeScale.body, fontWeight: '600' },
  join: {
    minHeight: touch.min,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    borderRadius: radius.sm,
    backgroundColor: colors.success,
  },
  joinText: { color: colors.onAccent, fontSize: typeScale.title, fontWeight: '700' },
  faded: { opacity: 0.7 },
  answers: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
  fold: { minHeight: touch.min, justifyContent: 'center', alignItems: 'center' },
  foldText: { color: colors.accentText, fontSize: typeScale.body, fontWeight: '600' },
});
