import { View } from 'react-native';
import { askStripDay } from '../../../time/leave/askLeaveView';
import type { LeaveStripDay } from '../../../time/leave/myTimeView';
import type { LeaveSpan } from '../../../time/records';
import type { CalendarDay } from '../../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../../vocabulary/dates/timeLabels';
import { plural } from '../../../vocabulary/plural';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';
import { HintLine } from '../kit/HintLine';

const DAYS_LISTED = 14;

interface CostStripProps {
  readonly days: readonly LeaveStripDay[];
  /** The hours asked for on a single day; null for whole days. */
  readonly hours: LeaveSpan | null;
  readonly todayKey: CalendarDay;
}

/** The days of the leave one by one, each with its working time. */
export function CostStrip({ days, hours, todayKey }: CostStripProps) {
  if (days.length === 0) return null;
  const more = days.length - DAYS_LISTED;
  return (
    <View role="group" aria-label="What each day costs">
      {days.slice(0, DAYS_LISTED).map((day) => {
        const { text, worked, blocked } = askStripDay(day, hours);
        const blockedStyle = blocked && styles.blocked;
        return (
          <View key={day.dayKey} style={styles.day}>
            <Text style={[styles.label, blockedStyle]}>{calendarDayLabel(day.dayKey, todayKey)}</Text>
            <Text style={[styles.cost, worked && styles.worked, blockedStyle]}>{text}</Text>
          </View>
        );
      })}
      {more > 0 && <HintLine>{`…and ${plural(more, 'more day')}`}</HintLine>}
    </View>
  );
}

const styles = createStyles({
  day: { flexDirection: 'row', justifyContent: 'space-between', gap: 12, paddingVertical: 2 },
  label: { flexShrink: 0, color: colors.textDim, fontSize: typeScale.bodyLg },
  cost: {
    flexShrink: 1,
    minWidth: 0,
    color: colors.textFaint,
    fontSize: typeScale.bodyLg,
    textAlign: 'right',
  },
  worked: { color: colors.text, fontWeight: '700' },
  blocked: { color: colors.dangerText, textDecorationLine: 'line-through' },
});
