import { View } from 'react-native';
import { MINUTES_PER_DAY } from '../../../time/hours/dayBlocks';
import { formatMinutes } from '../../../time/hours/durations';
import type { AskLeave, AskLeaveState } from '../../../time/leave/askLeave';
import type { LeavePart } from '../../../time/leave/askLeaveView';
import type { MyTimeState } from '../../../time/leave/myTime';
import { calendarDayLabel } from '../../../vocabulary/dates/timeLabels';
import { MAX_SCHEDULE_NOTE_LEN } from '../../../vocabulary/limits';
import { Choice, ChoiceGroup, FieldLabel } from '../../controls/Choice';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import { DayRangeCalendar } from '../DayRangeCalendar';
import { HintLine } from '../kit/HintLine';
import { LoadLine } from '../kit/LoadLine';
import { Stepper, TIME_STEP } from '../kit/Stepper';
import { CostStrip } from './CostStrip';
import { OwnerOrAbove } from './OwnerOrAbove';

const DAY_STARTS = 9 * 60;
const DAY_ENDS = 17 * 60;

interface LeaveFieldsProps {
  readonly t: MyTimeState;
  readonly shown: AskLeaveState;
  readonly form: AskLeave;
}

/** The fields for asking for leave, with the cost of each day. */
export function LeaveFields({ t, shown, form }: LeaveFieldsProps) {
  const { typesKnown, managesLeave, preview, note } = shown;
  if (typesKnown && t.liveTypes.length === 0) {
    return (
      <HintLine>
        This company hasn’t defined any kinds of leave yet, so there is nothing to ask for.{' '}
        {managesLeave ? (
          'You can add them on Rozerivu on your computer, in Community settings › Time › Leave.'
        ) : (
          <OwnerOrAbove ownerName={t.ownerName} what="leave" does=", can add them." />
        )}
      </HintLine>
    );
  }
  return (
    <>
      {typesKnown ? (
        <ChoiceGroup label="Kind of leave">
          {t.liveTypes.map(({ id, name, deductsFromBalance }) => (
            <Choice
              key={id}
              label={deductsFromBalance ? name : `${name} (doesn’t use your balance)`}
              on={shown.typeId === id}
              onPress={() => form.setTypeId(id)}
            />
          ))}
        </ChoiceGroup>
      ) : (
        <View style={styles.field}>
          <FieldLabel>Kind of leave</FieldLabel>
          <LoadLine offline={t.offline} text="Loading…" />
        </View>
      )}
      <Days t={t} shown={shown} form={form} />
      {shown.offerHours && <PartOfDay shown={shown} form={form} />}
      <CostStrip days={shown.strip} hours={shown.hours} todayKey={t.todayKey} />
      {shown.offerPot && shown.ability.state === 'enabled' && (
        <ChoiceGroup label="Take it from">
          <Choice
            label={`Carried hours first (${formatMinutes(shown.carriedMinutes)})`}
            on={shown.pot === 'carried'}
            onPress={() => form.setPot('carried')}
          />
          <Choice
            label={`${t.year}’s hours first`}
            on={shown.pot === 'year'}
            onPress={() => form.setPot('year')}
          />
        </ChoiceGroup>
      )}
      {t.spansOn && shown.from !== shown.to && shown.part !== 'full' && (
        <HintLine>Part of a day is for one-day requests.</HintLine>
      )}
      {preview?.notes.map((line) => (
        <HintLine key={line}>{line}</HintLine>
      ))}
      {preview?.small && <HintLine>{preview.small}</HintLine>}
      <View style={styles.field}>
        <FieldLabel>Note (optional)</FieldLabel>
        <TextEntry
          aria-label="Note for the approver"
          placeholder="Anything the approver should know"
          maxLength={MAX_SCHEDULE_NOTE_LEN}
          value={note}
          onChangeText={form.setNote}
        />
        <HintLine>Don’t include medical details here.</HintLine>
      </View>
    </>
  );
}

function Days({ t, shown, form }: LeaveFieldsProps) {
  const { from, to, span, futureContract, pricingCapped, managesLeave, minDay } = shown;
  const labelOf = (day: string) => calendarDayLabel(day, t.todayKey);
  const chosen = from === to ? [from] : [from, to];
  return (
    <View style={styles.field}>
      <FieldLabel>{span ? chosen.map(labelOf).join(' – ') : 'Choose the days'}</FieldLabel>
      <DayRangeCalendar
        from={from}
        to={to}
        minDay={minDay}
        maxDay={t.pricingTo}
        todayKey={t.todayKey}
        onChange={(first, last) => {
          form.setFrom(first);
          form.setTo(last);
        }}
      />
      {futureContract && t.scheduleFrom && (
        <HintLine>
          {`Your hours start on ${labelOf(t.scheduleFrom)}, so leave can be asked for from then.`}
        </HintLine>
      )}
      {pricingCapped ? (
        <HintLine>
          {`Leave can be priced here up to ${labelOf(t.pricingTo)}. For later days, ask nearer the time.`}
        </HintLine>
      ) : (
        <HintLine>
          {`You can ask for leave up to ${labelOf(t.window.latestDay)}. `}
          {managesLeave ? (
            'You can change how far ahead people may plan on Rozerivu on your computer.'
          ) : (
            <OwnerOrAbove
              ownerName={t.ownerName}
              what="leave"
              does=", decides how far ahead people may plan."
            />
          )}
        </HintLine>
      )}
    </View>
  );
}

function PartOfDay({ shown, form }: Pick<LeaveFieldsProps, 'shown' | 'form'>) {
  const { presets, shownPart, shownStart, shownEnd } = shown;
  const parts: readonly (readonly [LeavePart, string])[] = [
    ['full', 'Full day'],
    ...(presets
      ? ([
          ['morning', 'Morning'],
          ['afternoon', 'Afternoon'],
        ] as const)
      : []),
    ['other', 'Other times'],
  ];
  return (
    <>
      <ChoiceGroup label="How much of the day">
        {parts.map(([part, word]) => (
          <Choice key={part} label={word} on={shownPart === part} onPress={() => form.pickPart(part)} />
        ))}
      </ChoiceGroup>
      {shownPart !== 'full' && (
        <View style={styles.steppers}>
          <Stepper
            label="From"
            minute={shownStart}
            min={0}
            max={MINUTES_PER_DAY - TIME_STEP}
            fallback={shownEnd === null ? DAY_STARTS : shownEnd - 60}
            onChange={(minute) => form.setHours('start', minute)}
          />
          <Stepper
            label="Until"
            minute={shownEnd}
            min={TIME_STEP}
            max={MINUTES_PER_DAY}
            fallback={shownStart === null ? DAY_ENDS : shownStart + 60}
            onChange={(minute) => form.setHours('end', minute)}
          />
        </View>
      )}
    </>
  );
}

const styles = createStyles({
  field: { gap: space.sm },
  steppers: { flexDirection: 'row', flexWrap: 'wrap', gap: space.lg },
});
