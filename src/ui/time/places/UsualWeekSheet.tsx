import { View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import type { Readable } from '../../../state/store';
import { WEEK_DISPLAY_ORDER } from '../../../time/hours/schedules';
import { WEEKDAY_NAMES } from '../../../time/hours/workingRules';
import { createUsualWeekForm, type UsualWeekForm } from '../../../time/places/usualWeekForm';
import type { WeekdayDraft, WorkPatternChoice } from '../../../time/places/usualWeekRules';
import type { WorkOffice } from '../../../time/places/workDays';
import { WORK_LOCATION_GLYPH } from '../../../time/places/workPlaces';
import type { WorkReadState } from '../../../time/places/workRead';
import type { TimeGateway } from '../../../time/timeGateway';
import type { Community } from '../../../vocabulary/community/communities';
import { ActionButton } from '../../controls/ActionButton';
import { Choice, ChoiceGroup } from '../../controls/Choice';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { FormSheet } from '../kit/FormSheet';
import { useScreenModel } from '../useScreenModel';
import { FormButtons } from './FormButtons';

const HALVES = [
  ['am', 'Morning', 'morning'],
  ['pm', 'Afternoon', 'afternoon'],
] as const;

interface UsualWeekSheetProps {
  readonly gateway: TimeGateway;
  readonly community: Community;
  readonly selfId: string;
  readonly read: Readable<WorkReadState>;
  readonly onClose: () => void;
}

/** Says where one usually works on each weekday. It closes itself once that is saved. */
export function UsualWeekSheet({ gateway, community, selfId, read, onClose }: UsualWeekSheetProps) {
  const [shown, form] = useScreenModel(() =>
    createUsualWeekForm(gateway, community, selfId, read, onClose, systemClock),
  );
  const { draft, limitWarning } = shown;
  return (
    <FormSheet
      title="My usual week"
      hint="Where you usually work, every week. A day you mark yourself always wins over it."
      error={shown.flight.error}
      outcome={limitWarning !== null && <Text style={styles.warning}>{limitWarning}</Text>}
      status={shown.status}
      onClose={onClose}
      buttons={
        <FormButtons
          form={shown}
          clearLabel="Clear my usual week"
          clearBlocked={shown.canClear ? null : 'You have no usual week to clear.'}
          onCancel={onClose}
          onClear={form.clear}
          onSave={form.save}
        />
      }
    >
      {WEEK_DISPLAY_ORDER.map((weekday) => (
        <Weekday
          key={weekday}
          weekday={weekday}
          day={draft.get(weekday)!}
          offices={read.get().offices}
          form={form}
        />
      ))}
    </FormSheet>
  );
}

interface WeekdayProps {
  readonly weekday: number;
  readonly day: WeekdayDraft;
  readonly offices: readonly WorkOffice[];
  readonly form: UsualWeekForm;
}

function Weekday({ weekday, day, offices, form }: WeekdayProps) {
  const name = WEEKDAY_NAMES[weekday]!;
  return (
    <View style={styles.day}>
      <View style={styles.head}>
        <Text role="heading" aria-level={3} style={styles.name}>
          {name}
        </Text>
        <ActionButton
          tone="plain"
          label={day.split ? 'Whole day' : 'Split'}
          spoken={day.split ? `${name}: one place all day` : `${name}: split the day`}
          onPress={() => form.toggleSplit(weekday)}
        />
      </View>
      {day.split ? (
        HALVES.map(([half, label, word]) => (
          <Choices
            key={half}
            label={label}
            spoken={`${name} ${word}`}
            value={day[half]}
            offices={offices}
            onPick={(choice) => form.setHalf(weekday, half, choice)}
          />
        ))
      ) : (
        <Choices
          label=""
          spoken={name}
          value={day.am}
          offices={offices}
          onPick={(choice) => form.setDay(weekday, choice)}
        />
      )}
    </View>
  );
}

interface ChoicesProps {
  readonly label: string;
  readonly spoken: string;
  readonly value: WorkPatternChoice;
  readonly offices: readonly WorkOffice[];
  readonly onPick: (choice: WorkPatternChoice) => void;
}

function Choices({ label, spoken, value, offices, onPick }: ChoicesProps) {
  const { home, office } = WORK_LOCATION_GLYPH;
  const choices = [
    { choice: '', glyph: '', word: 'Not set' },
    { choice: 'home', glyph: `${home} `, word: 'Home' },
    { choice: 'office', glyph: `${office} `, word: offices.length > 0 ? 'Any office' : 'Office' },
    ...offices.map(({ id, name }) => ({ choice: `office:${id}`, glyph: `${office} `, word: name })),
  ];
  return (
    <ChoiceGroup label={label} spoken={spoken}>
      {choices.map(({ choice, glyph, word }) => (
        <Choice
          key={choice}
          label={`${glyph}${word}`}
          spoken={word}
          on={choice === value}
          onPress={() => onPick(choice)}
        />
      ))}
    </ChoiceGroup>
  );
}

const styles = createStyles({
  day: { gap: space.sm },
  head: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  name: { flex: 1, color: colors.text, fontSize: typeScale.title, fontWeight: '600' },
  warning: { color: colors.warning, fontSize: typeScale.body, lineHeight: 18 },
});
