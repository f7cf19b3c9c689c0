import { memo, type ReactNode, useMemo } from 'react';
import { View } from 'react-native';
import { compareText } from '../../../platform/locale';
import type { MyTimeState } from '../../../time/leave/myTime';
import type { TeamAbsencesState } from '../../../time/leave/teamAbsencesRead';
import { workDayMarks } from '../../../time/places/whereIWorkRules';
import { colleagueWorkFirstLines, ownWorkFirstLines } from '../../../time/places/workDayLines';
import type { WorkDay } from '../../../time/places/workDays';
import type { WorkReadState } from '../../../time/places/workRead';
import type { CalendarDay } from '../../../vocabulary/dates/calendar';
import { deviceTimeZone } from '../../../vocabulary/dates/zones';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { HintLine } from '../kit/HintLine';
import { LoadLine } from '../kit/LoadLine';
import { NearRow } from '../NearRow';
import { useFirstFew } from '../useFirstFew';
import { MarkLines, type MarkLinesProps } from './MarkLines';
import { useFullMinute } from './useFullMinute';

const FIRST_SHOWN = 3;
const ROW_HEIGHT = 40;

const isMarked = ({ day, am, pm }: WorkDay) => Boolean(day ?? am ?? pm);

interface PeopleAtWorkProps {
  readonly day: CalendarDay;
  readonly selfId: string;
  readonly t: MyTimeState;
  readonly read: WorkReadState;
  readonly absences: TeamAbsencesState;
  readonly onRetry: () => void;
  /** The buttons below the member's own lines. */
  readonly children: ReactNode;
}

/** Where the member and everybody else works on one day. */
export function PeopleAtWork(props: PeopleAtWorkProps) {
  const { day, selfId, t, read, absences, onRetry, children } = props;
  const now = useFullMinute();
  const { nameOf, todayKey } = t;
  const isPriced = t.pricingReady && day >= t.window.earliestDay && day <= t.pricingTo;
  const first = ownWorkFirstLines(day, {
    mine: t.mine,
    typeName: t.typeName,
    holidayOf: t.holidayOf,
    hours: isPriced ? t.hoursOn(day) : null,
  });
  const own = workDayMarks(read, selfId, day);
  const { memberIds, dayOf } = read;
  const colleagues = useMemo(
    () =>
      (memberIds ?? [])
        .filter((userId) => userId !== selfId && isMarked(dayOf(userId, day)))
        .map((userId) => ({ userId, name: nameOf(userId) }))
        .sort((a, b) => compareText(a.name, b.name)),
    [memberIds, selfId, nameOf, dayOf, day],
  );
  const { offices } = read;
  const shownNow = day === todayKey ? now : null;
  const placed = useMemo(
    () => ({ day, offices, today: todayKey, now: shownNow, viewerZone: deviceTimeZone() }),
    [day, offices, todayKey, shownNow],
  );
  const { count, showAll } = useFirstFew(colleagues.length, FIRST_SHOWN);

  return (
    <View style={styles.people}>
      <Person name="You" lines={first}>
        {own.length > 0 ? (
          <MarkLines marks={own} {...placed} />
        ) : (
          <HintLine>You haven’t said where you work on this day.</HintLine>
        )}
      </Person>
      {children}
      {!memberIds && <LoadLine offline={t.offline} text="Loading who’s who…" onRetry={onRetry} />}
      {memberIds && colleagues.length === 0 && (
        <HintLine>Nobody else has said where they work on this day.</HintLine>
      )}
      {colleagues.slice(0, count).map((colleague, i) => (
        <NearRow key={colleague.userId} height={ROW_HEIGHT} text={colleague.name} atOnce={i <= FIRST_SHOWN}>
          <Colleague {...colleague} read={read} absences={absences} placed={placed} />
        </NearRow>
      ))}
      {showAll && (
        <ActionButton tone="plain" label={`Show all ${colleagues.length} people`} onPress={showAll} />
      )}
    </View>
  );
}

interface ColleagueProps extends Pick<PeopleAtWorkProps, 'absences' | 'read'> {
  readonly userId: string;
  readonly name: string;
  readonly placed: Omit<MarkLinesProps, 'marks'>;
}

/** Memoised, since there may be hundreds. */
const Colleague = memo(({ userId, name, read, absences, placed }: ColleagueProps) => {
  const { day } = placed;
  const lines = absences.covers(day, day) ? colleagueWorkFirstLines(absences.out, userId, day) : [];
  return (
    <Person name={name} lines={lines}>
      <MarkLines marks={workDayMarks(read, userId, day)} {...placed} />
    </Person>
  );
});

interface PersonProps {
  readonly name: string;
  /** Why the person may not be working that day. */
  readonly lines: readonly string[];
  readonly children: ReactNode;
}

const Person = ({ name, lines, children }: PersonProps) => (
  <View>
    <Text style={styles.name}>{name}</Text>
    {lines.map((line, i) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: two absences of a day may read the same
      <Text key={i} style={styles.away}>
        {line}
      </Text>
    ))}
    {children}
  </View>
);

const styles = createStyles({
  people: { gap: space.md },
  name: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '700', textAlign: 'left' },
  away: { color: colors.textDim, fontSize: typeScale.bodyLg },
});
