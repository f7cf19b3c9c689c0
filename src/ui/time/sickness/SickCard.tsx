import { useEffect, useState } from 'react';
import { View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { systemClock } from '../../../platform/clock';
import { useMinute } from '../../../state/hooks/useMinute';
import { todayNow } from '../../../time/approvals/requestCards';
import { HOURS_OFFLINE } from '../../../time/hours/hoursEditorRules';
import { leaveEarliestDay } from '../../../time/leave/leaveDays';
import type { MyTimeState } from '../../../time/leave/myTime';
import type { SickReport } from '../../../time/records';
import { createTimePresses, type TimePresses } from '../../../time/requestPresses';
import { sickReportRefusal } from '../../../time/sickness/sickChecks';
import { createSickReports } from '../../../time/sickness/sickReportsRead';
import type { Community } from '../../../vocabulary/community/communities';
import { type CalendarDay, shiftDay } from '../../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../../vocabulary/dates/timeLabels';
import { ActionButton } from '../../controls/ActionButton';
import { FieldLabel } from '../../controls/Choice';
import { useConnectionWait } from '../../controls/connectionWait';
import { createStyles } from '../../createStyles';
import { useBackLayer } from '../../overlays/backLayers';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { askToKeep } from '../askToKeep';
import { DayStrip } from '../DayStrip';
import { Card } from '../kit/Card';
import { HintLine } from '../kit/HintLine';
import { LiveRegion } from '../kit/LiveRegion';
import { LoadState } from '../kit/LoadState';
import { Why } from '../kit/Why';
import { useInFlight } from '../useInFlight';
import { useScreenModel } from '../useScreenModel';

const DAYS_BACK = 6;
const DAYS_AHEAD = 14;

interface SickCardProps {
  readonly community: Community;
  readonly t: MyTimeState;
  readonly gateway: MobileGateway;
  /** Called as the member starts and stops filling in a report; the page must not start over meanwhile. */
  readonly onFilling: (isFilling: boolean) => void;
}

/** Whether the member is off sick, and how to say so. */
export function SickCard({ community, t, gateway, onFilling }: SickCardProps) {
  const [presses] = useState(() => createTimePresses(gateway, community.id));
  const [reports, model] = useScreenModel(() =>
    createSickReports(gateway, community, systemClock, { decider: false }),
  );
  // Updated each minute: a report may be begun in the evening and sent the next morning.
  const today = todayNow(t, useMinute());
  const { enabled, mine, current, failed } = reports;
  if (!enabled) return null;
  const backLater = mine?.find(
    ({ fromDay, recoveredDay }) => recoveredDay && recoveredDay > today && recoveredDay > fromDay,
  );
  const { sickSentence, offline } = t;
  const shared = { t, gateway, presses, today };
  return (
    <Card title="Sick">
      {sickSentence && sickSentence.state !== 'none' && (
        <Text style={styles.line}>
          {sickSentence.headline}
          <Text style={styles.quiet}>
            {sickSentence.secondary ? ` · ${sickSentence.secondary}` : ''}
            {' · only you and HR see this'}
          </Text>
        </Text>
      )}
      {!mine ? (
        <LoadState offline={offline} failed={failed} what="Your sick reports" onRetry={model.retry} />
      ) : current ? (
        <OpenReport key={current.id} report={current} {...shared} />
      ) : backLater?.recoveredDay ? (
        <Text style={styles.line}>
          {'Off sick today · back '}
          <Text style={styles.strong}>{calendarDayLabel(backLater.recoveredDay, today)}</Text>
        </Text>
      ) : (
        <ReportSick {...shared} onFilling={onFilling} />
      )}
    </Card>
  );
}

interface SickPartProps {
  readonly t: MyTimeState;
  readonly gateway: MobileGateway;
  readonly presses: TimePresses;
  readonly today: CalendarDay;
}

function OpenReport({ report, t, gateway, presses, today }: SickPartProps & { report: SickReport }) {
  const { id, fromDay, expectedBackDay, reportedBy } = report;
  const [{ busy, error }, flight] = useInFlight(gateway);
  const isOwn = reportedBy === undefined || reportedBy === t.actor.userId;
  const end = (firstDayBack: CalendarDay) => flight.press(presses.endSickness(id, firstDayBack));
  const isHeld = busy || t.offline;
  const isWaiting = useConnectionWait();
  return (
    <View style={styles.part}>
      <Text style={styles.line}>
        {'You’re off sick since '}
        <Text style={styles.strong}>{calendarDayLabel(fromDay, today)}</Text>
        {expectedBackDay && ` · expecting to be back ${calendarDayLabel(expectedBackDay, today)}`}
      </Text>
      {!isOwn && <HintLine>{`Reported for you by ${t.nameOf(reportedBy)}.`}</HintLine>}
      <View style={styles.buttons}>
        {/* The day is worked out at the press: the page may have been open since yesterday. */}
        {today > fromDay && (
          <ActionButton label="I’m back today" disabled={isHeld} onPress={() => end(todayNow(t))} />
        )}
        {expectedBackDay && expectedBackDay < today && (
          <ActionButton
            label={`Back since ${calendarDayLabel(expectedBackDay, today)}`}
            disabled={isHeld}
            onPress={() => end(expectedBackDay)}
          />
        )}
        <ActionButton
          tone="plain"
          label="Back tomorrow"
          disabled={isHeld}
          onPress={() => end(shiftDay(todayNow(t), 1))}
        />
        {(isOwn || t.actor.isOwner) && (
          <ActionButton
            tone="plain"
            label="Withdraw — reported by mistake"
            disabled={isHeld}
            onPress={() =>
              askToKeep(
                'Withdraw this sick report?',
                'Every day of it goes back to how it was, as if it was never reported — including any leave it gave back.',
                'Withdraw',
                () => end(fromDay),
              )
            }
          />
        )}
      </View>
      <LiveRegion assertive>{error !== null && <Why>{error}</Why>}</LiveRegion>
      <LiveRegion>{isWaiting && <Why>{HOURS_OFFLINE}</Why>}</LiveRegion>
      <HintLine>
        Colleagues see you as away. Nobody is told why, and leave on these days is given back.
      </HintLine>
    </View>
  );
}

function ReportSick({
  t,
  gateway,
  presses,
  today,
  onFilling,
}: SickPartProps & Pick<SickCardProps, 'onFilling'>) {
  const [isFilling, setFilling] = useState(false);
  /** The first sick day; null until the member has chosen one. */
  const [chosen, setChosen] = useState<CalendarDay | null>(null);
  const first = chosen ?? today;
  const [back, setBack] = useState<CalendarDay | null>(null);
  const [{ busy, error }, flight] = useInFlight(gateway);
  const isWaiting = useConnectionWait();
  const close = () => {
    flight.clearError();
    setFilling(false);
    setChosen(null);
    setBack(null);
  };
  useEffect(() => {
    onFilling(isFilling);
    return () => onFilling(false);
  }, [isFilling, onFilling]);
  // Opened later than the page's own layer, so "back" closes the form first.
  useBackLayer(isFilling, 'myTime', close);
  if (!isFilling) return <OpenForm error={error} onPress={() => setFilling(true)} />;

  const refusal =
    t.scheduleFrom === null
      ? 'Your working hours haven’t been set up yet, so there are no working days to report.'
      : sickReportRefusal(first, back ?? undefined, today);
  const problem = refusal ?? error;
  const earliest = leaveEarliestDay(today);
  const firstDays = Array.from({ length: DAYS_BACK + 1 }, (_, i) => shiftDay(today, -i));
  const backDays = Array.from({ length: DAYS_AHEAD }, (_, i) => shiftDay(first, i + 1));
  return (
    <View style={styles.part}>
      <FieldLabel>First sick day</FieldLabel>
      <DayStrip
        label="First sick day"
        days={firstDays.filter((day) => day >= earliest)}
        value={first}
        todayKey={today}
        onSelect={(day) => {
          flight.clearError();
          setChosen(day);
          setBack(null);
        }}
      />
      <FieldLabel>Expect to be back (optional)</FieldLabel>
      <DayStrip
        label="Expect to be back"
        days={[null, ...backDays]}
        value={back}
        todayKey={today}
        onSelect={(day) => {
          flight.clearError();
          setBack(day);
        }}
      />
      <HintLine>No reason is asked for or stored. Your manager is told you’re away, not why.</HintLine>
      <LiveRegion assertive>{problem !== null && <Why>{problem}</Why>}</LiveRegion>
      <LiveRegion>{isWaiting && refusal === null && <Why>{HOURS_OFFLINE}</Why>}</LiveRegion>
      <View style={styles.buttons}>
        <ActionButton
          label={busy ? 'Reporting…' : 'Report sick'}
          disabled={busy || t.offline || refusal !== null}
          onPress={() => flight.press(presses.reportSick(first, back ?? undefined))}
        />
        {/* A report that is being sent can't be cancelled. */}
        <ActionButton tone="plain" label="Cancel" disabled={busy} onPress={close} />
      </View>
    </View>
  );
}

interface OpenFormProps {
  /** Why a report failed after its form was closed. */
  readonly error: string | null;
  readonly onPress: () => void;
}

const OpenForm = ({ error, onPress }: OpenFormProps) => (
  <View style={styles.part}>
    <LiveRegion assertive>{error !== null && <Why>{error}</Why>}</LiveRegion>
    <View style={styles.buttons}>
      <ActionButton tone="plain" label="Report sick" onPress={onPress} />
    </View>
  </View>
);

const styles = createStyles({
  part: { gap: space.sm },
  line: { color: colors.text, fontSize: typeScale.bodyLg, lineHeight: 20 },
  quiet: { color: colors.textFaint },
  strong: { fontWeight: '700' },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
});
