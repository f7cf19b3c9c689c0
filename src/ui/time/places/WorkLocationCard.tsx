import { useEffect, useState } from 'react';
import { View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { systemClock } from '../../../platform/clock';
import type { MyTimeState } from '../../../time/leave/myTime';
import { createTeamAbsences } from '../../../time/leave/teamAbsencesRead';
import type { ClearMarks } from '../../../time/places/clearMarks';
import { workWeekOf } from '../../../time/places/workDays';
import { workLocationsPaused } from '../../../time/places/workPlaces';
import { createWorkRead } from '../../../time/places/workRead';
import type { Community } from '../../../vocabulary/community/communities';
import { type CalendarDay, shiftDay } from '../../../vocabulary/dates/calendar';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import { DayStrip } from '../DayStrip';
import { Card } from '../kit/Card';
import { HintLine } from '../kit/HintLine';
import { LoadLine } from '../kit/LoadLine';
import { useScreenModel } from '../useScreenModel';
import { PausedMarks, useForgottenRun } from './PausedMarks';
import { PeopleAtWork } from './PeopleAtWork';
import { UsualWeekSheet } from './UsualWeekSheet';
import { WhereIWorkSheet } from './WhereIWorkSheet';

const DAYS_AHEAD = 13;

interface WorkLocationCardProps {
  readonly community: Community;
  readonly selfId: string;
  readonly t: MyTimeState;
  readonly gateway: MobileGateway;
  readonly clearMarks: ClearMarks;
  /** Requests the records of the whole page again. */
  readonly onRetry: () => void;
}

/** Where the member and their colleagues work, a day at a time. */
export function WorkLocationCard(props: WorkLocationCardProps) {
  const { community, selfId, t, gateway, clearMarks, onRetry } = props;
  const { todayKey } = t;
  const [read, places] = useScreenModel(() => createWorkRead(gateway, community, selfId, systemClock));
  const [absences, team] = useScreenModel(() => createTeamAbsences(gateway, community, selfId, systemClock));
  const features = useGatewayValue(gateway, (g) => g.features);
  const online = useGatewayValue(gateway, (g) => g.authed);
  const [chosen, setChosen] = useState<CalendarDay | null>(null);
  const [open, setOpen] = useState<'day' | 'week' | null>(null);
  const { enabled, window, patternsHeld } = read;

  const day = chosen !== null && chosen > todayKey ? chosen : todayKey;
  const fromDay = workWeekOf(todayKey)[0]!;
  const toDay = workWeekOf(shiftDay(todayKey, DAYS_AHEAD))[6]!;
  useEffect(() => {
    places.setRange({ fromDay, toDay });
    team.setRange(enabled ? { fromDay, toDay } : null);
    // Otherwise the sheet would reopen as soon as the company switches work locations on again.
    if (!enabled) setOpen(null);
  }, [places, team, enabled, fromDay, toDay]);
  useForgottenRun(clearMarks, community.id, enabled);

  if (workLocationsPaused(community, features)) {
    const withUsualWeek = features.workPatterns === true;
    return (
      <PausedMarks
        community={community}
        clearMarks={clearMarks}
        withUsualWeek={withUsualWeek}
        online={online}
      />
    );
  }
  if (!enabled) return null;

  const days = Array.from({ length: DAYS_AHEAD + 1 }, (_, i) => shiftDay(todayKey, i));
  const sheet = { gateway, community, selfId, read: places, onClose: () => setOpen(null) };
  return (
    <Card title="Where people work">
      <DayStrip
        label="Day"
        days={days.filter((one) => one <= window.toDay)}
        value={day}
        todayKey={todayKey}
        onSelect={setChosen}
      />
      {day < window.fromDay || day > window.toDay ? (
        <HintLine>
          Where people work goes from last week to as far ahead as your company plans — this day is outside
          that.
        </HintLine>
      ) : read.covers(day, day) ? (
        <PeopleAtWork day={day} selfId={selfId} t={t} read={read} absences={absences} onRetry={onRetry}>
          <View style={styles.buttons}>
            <ActionButton label="Where I work" onPress={() => setOpen('day')} />
            {features.workPatterns && (
              <ActionButton
                tone="plain"
                label="My usual week"
                disabled={!patternsHeld}
                onPress={() => setOpen('week')}
              />
            )}
          </View>
        </PeopleAtWork>
      ) : read.state === 'failed' ? (
        <LoadLine offline={!online} text="Where people work didn’t load." onRetry={places.retry} />
      ) : (
        <LoadLine offline={!online} text="Loading where people work…" />
      )}
      {open === 'day' && <WhereIWorkSheet {...sheet} day={day} todayKey={todayKey} />}
      {open === 'week' && patternsHeld && <UsualWeekSheet {...sheet} />}
    </Card>
  );
}

const styles = createStyles({
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
});
