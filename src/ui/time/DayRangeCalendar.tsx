import { useState } from 'react';
import { Pressable, View } from 'react-native';
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { calendarDayLabel, monthYear, weekdayLabels } from '../../vocabulary/dates/timeLabels';
import { IconButton } from '../controls/IconButton';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../theme';
import { chosenByTap, firstMonth, type MonthKey, monthOf, monthWeeks, shiftMonth } from './monthGrid';

interface DayRangeCalendarProps {
  /** `from` and `to` are both empty while nothing is chosen, and equal for a single day. */
  readonly from: CalendarDay;
  readonly to: CalendarDay;
  readonly onChange: (from: CalendarDay, to: CalendarDay) => void;
  readonly minDay: CalendarDay;
  readonly maxDay: CalendarDay;
  readonly todayKey: CalendarDay;
  /** Every tap chooses one day. */
  readonly single?: boolean;
}

const titleOf = (month: MonthKey) => {
  const [year = 0, number = 1] = month.split('-').map(Number);
  return monthYear(new Date(year, number - 1, 15).getTime());
};

/** A calendar month in which a day or a range of days is chosen. */
export function DayRangeCalendar(props: DayRangeCalendarProps) {
  const { from, to, onChange, minDay, maxDay, todayKey, single = false } = props;
  const [month, setMonth] = useState(() => firstMonth(from, todayKey, minDay));
  const last = to || from;
  return (
    <View style={styles.calendar}>
      <View style={styles.head}>
        <IconButton
          name="back"
          variant="plain"
          size={touch.min}
          glyphSize={iconSize.sm}
          accessibilityLabel="Previous month"
          disabled={month <= monthOf(minDay)}
          onPress={() => setMonth(shiftMonth(month, -1))}
        />
        <Text aria-live="polite" style={styles.title}>
          {titleOf(month)}
        </Text>
        <IconButton
          name="chevronRight"
          variant="plain"
          size={touch.min}
          glyphSize={iconSize.sm}
          accessibilityLabel="Next month"
          disabled={month >= monthOf(maxDay)}
          onPress={() => setMonth(shiftMonth(month, 1))}
        />
      </View>
      <View aria-hidden style={styles.week}>
        {weekdayLabels().map((name) => (
          <Text key={name} maxFontSizeMultiplier={1.5} style={styles.weekday}>
            {name}
          </Text>
        ))}
      </View>
      {monthWeeks(month).map((week) => (
        <View key={week[0]} style={styles.week}>
          {week.map((day) => (
            <DayCell
              key={day}
              day={day}
              spoken={calendarDayLabel(day, todayKey)}
              isToday={day === todayKey}
              isNear={monthOf(day) !== month}
              disabled={day < minDay || day > maxDay}
              chosen={from !== '' && day >= from && day <= last}
              isFirst={day === from}
              isLast={day === last}
              onPress={() => onChange(...chosenByTap(day, { from, to, single }))}
            />
          ))}
        </View>
      ))}
    </View>
  );
}

interface DayCellProps {
  readonly day: CalendarDay;
  readonly spoken: string;
  readonly isToday: boolean;
  /** The day belongs to a neighbouring month. */
  readonly isNear: boolean;
  readonly disabled: boolean;
  readonly chosen: boolean;
  readonly isFirst: boolean;
  readonly isLast: boolean;
  readonly onPress: () => void;
}

function DayCell(props: DayCellProps) {
  const { day, spoken, isToday, isNear, disabled, chosen, isFirst, isLast, onPress } = props;
  const isEnd = isFirst || isLast;
  return (
    <Pressable
      role="button"
      aria-label={spoken}
      aria-pressed={chosen}
      aria-disabled={disabled}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.cell,
        chosen && !(isFirst && isLast) && styles.run,
        isFirst && styles.first,
        isLast && styles.last,
        pressed && styles.pressed,
      ]}
    >
      <View style={[styles.day, isEnd && styles.end]}>
        <Text
          style={[
            styles.number,
            isNear && styles.near,
            isToday && styles.today,
            disabled && styles.off,
            isEnd && styles.endNumber,
          ]}
        >
          {Number(day.slice(8))}
        </Text>
      </View>
    </Pressable>
  );
}

const styles = createStyles({
  calendar: { width: '100%', maxWidth: 420, alignSelf: 'center' },
  head: { flexDirection: 'row', alignItems: 'center', gap: space.xs },
  title: {
    flex: 1,
    color: colors.text,
    fontSize: typeScale.title,
    fontWeight: '600',
    textAlign: 'center',
  },
  week: { flexDirection: 'row' },
  weekday: {
    flex: 1,
    paddingVertical: space.xs,
    color: colors.textFaint,
    fontSize: typeScale.meta,
    textAlign: 'center',
  },
  cell: { flex: 1, height: 44, alignItems: 'center', justifyContent: 'center' },
  run: { backgroundColor: colors.bgInput },
  first: { borderTopStartRadius: radius.pill, borderBottomStartRadius: radius.pill },
  last: { borderTopEndRadius: radius.pill, borderBottomEndRadius: radius.pill },
  pressed: { opacity: 0.6 },
  day: {
    width: 40,
    maxWidth: '100%',
    height: 40,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.pill,
  },
  end: { backgroundColor: colors.accent },
  number: { color: colors.text, fontSize: typeScale.bodyLg, fontVariant: ['tabular-nums'] },
  near: { color: colors.textFaint },
  today: { fontWeight: '700', textDecorationLine: 'underline' },
  off: { color: colors.bgInput },
  endNumber: { color: colors.onAccent, fontWeight: '700' },
});
