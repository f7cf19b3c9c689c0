import { View } from 'react-native';
import { WEEKDAY_NAMES } from '../../../time/hours/workingRules';
import type { WorkDayMark } from '../../../time/places/whereIWorkRules';
import type { WorkOffice } from '../../../time/places/workDays';
import {
  placeTimeIfDifferent,
  WORK_LOCATION_GLYPH,
  WORK_LOCATION_PART_LABEL,
  workLocationLabel,
} from '../../../time/places/workPlaces';
import { type CalendarDay, weekdayOfDay } from '../../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../../vocabulary/dates/timeLabels';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

export interface MarkLinesProps {
  readonly marks: readonly WorkDayMark[];
  readonly day: CalendarDay;
  readonly offices: readonly WorkOffice[];
  readonly today: CalendarDay;
  /** The current time; null if the shown day isn't today. */
  readonly now: number | null;
  readonly viewerZone: string;
}

/** Says if a mark holds every week, or for several days in a row. */
function reachOf({ span, mayGoOn, usual }: WorkDayMark, day: CalendarDay, today: CalendarDay): string {
  if (usual) return ` · every ${WEEKDAY_NAMES[weekdayOfDay(day)]}`;
  if (!span || span.fromDay === span.toDay) return '';
  const from = calendarDayLabel(span.fromDay, today);
  return mayGoOn ? ` · from ${from}` : ` · ${from} – ${calendarDayLabel(span.toDay, today)}`;
}

/** Where one person works on one day. */
export const MarkLines = ({ marks, day, offices, today, now, viewerZone }: MarkLinesProps) => (
  <View>
    {marks.map((mark) => {
      const { part, loc } = mark;
      const half = part === 'day' ? '' : `${WORK_LOCATION_PART_LABEL[part]}: `;
      const place = workLocationLabel(loc, offices);
      const reach = reachOf(mark, day, today);
      const time = now === null ? null : placeTimeIfDifferent(now, loc, offices, viewerZone);
      return (
        <View key={part}>
          <Text aria-label={`${half}${place}${reach}`} style={styles.line}>
            {`${WORK_LOCATION_GLYPH[loc.kind]} `}
            <Text style={styles.half}>{half}</Text>
            {place}
            <Text style={styles.quiet}>{reach}</Text>
          </Text>
          {time !== null && <Text style={[styles.line, styles.quiet]}>{`It’s ${time}`}</Text>}
        </View>
      );
    })}
  </View>
);

const styles = createStyles({
  line: { color: colors.text, fontSize: typeScale.bodyLg, lineHeight: 21 },
  half: { fontWeight: '700' },
  quiet: { color: colors.textFaint },
});
