import { ScrollView } from 'react-native';
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../vocabulary/dates/timeLabels';
import { Choice } from '../controls/Choice';
import { createStyles } from '../createStyles';
import { space } from '../theme';

interface DayStripProps {
  /** Null offers the choice of no day. */
  readonly days: readonly (CalendarDay | null)[];
  readonly value: CalendarDay | null;
  readonly onSelect: (day: CalendarDay | null) => void;
  readonly todayKey: CalendarDay;
  /** What a screen reader calls the choice. */
  readonly label: string;
  readonly noneLabel?: string;
}

/** A few days side by side, of which one is chosen. */
export const DayStrip = ({
  days,
  value,
  onSelect,
  todayKey,
  label,
  noneLabel = 'Not sure',
}: DayStripProps) => (
  <ScrollView
    horizontal
    showsHorizontalScrollIndicator={false}
    role="radiogroup"
    aria-label={label}
    style={styles.strip}
    contentContainerStyle={styles.days}
  >
    {days.map((day) => (
      <Choice
        key={day}
        label={day === null ? noneLabel : calendarDayLabel(day, todayKey)}
        on={day === value}
        onPress={() => onSelect(day)}
      />
    ))}
  </ScrollView>
);

const styles = createStyles({
  strip: { flexGrow: 0 },
  days: { gap: space.sm, paddingVertical: space.xs },
});
