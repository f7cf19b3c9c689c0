import { View } from 'react-native';
import { formatDayBlocks, formatMinutes } from '../../../time/hours/durations';
import type { HoursEditorModel, HoursEditorState } from '../../../time/hours/hoursEditor';
import { SHORTER_STEPS } from '../../../time/hours/hoursEditorRules';
import { ActionButton } from '../../controls/ActionButton';
import { Choice, ChoiceGroup } from '../../controls/Choice';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { DayRangeCalendar } from '../DayRangeCalendar';
import { FocusHeading } from './FocusHeading';

interface ShorterDayProps {
  readonly shown: HoursEditorState;
  readonly editor: HoursEditorModel;
  readonly onDone: (day: string) => void;
}

/** Chooses the day to shorten, at which end and by how much. */
export function ShorterDayPicker({ shown, editor, onDone }: ShorterDayProps) {
  const { shortDay, shortEnd, shortMinutes, firstDay, lastDay, todayKey, labelFor } = shown;
  const apply = () => {
    const day = editor.applyShorter();
    if (day) onDone(day);
  };
  return (
    <View style={styles.picker}>
      <FocusHeading name="start">{`Which day · ${labelFor(shortDay)}`}</FocusHeading>
      <DayRangeCalendar
        single
        from={shortDay}
        to={shortDay}
        minDay={firstDay}
        maxDay={lastDay}
        todayKey={todayKey}
        onChange={editor.setShortDay}
      />
      <ChoiceGroup label="Shorter how">
        <Choice label="Leave early" on={shortEnd === 'end'} onPress={() => editor.setShortEnd('end')} />
        <Choice label="Start late" on={shortEnd === 'start'} onPress={() => editor.setShortEnd('start')} />
      </ChoiceGroup>
      <ChoiceGroup label="By how long">
        {SHORTER_STEPS.map((minutes) => (
          <Choice
            key={minutes}
            label={formatMinutes(minutes)}
            on={shortMinutes === minutes}
            onPress={() => editor.setShortMinutes(minutes)}
          />
        ))}
      </ChoiceGroup>
      <ActionButton tone="plain" label="Make it shorter" onPress={apply} />
    </View>
  );
}

interface ShortenedLineProps {
  readonly day: string;
  readonly shown: HoursEditorState;
  readonly onChange: () => void;
}

/** Says which day was made shorter. */
export function ShortenedLine({ day, shown, onChange }: ShortenedLineProps) {
  const blocks = shown.edits.find((edit) => edit.dayKey === day)?.blocks;
  const hours = blocks ? formatDayBlocks(blocks) || 'not working' : 'back to normal';
  return (
    <View style={styles.line}>
      <Text style={styles.text}>{`Shorter day: ${shown.labelFor(day)}, now ${hours}`}</Text>
      <ActionButton
        tone="plain"
        label="Change"
        spoken="Change which day is shorter, and by how much"
        onPress={onChange}
      />
    </View>
  );
}

const styles = createStyles({
  picker: { gap: space.md },
  line: { flexDirection: 'row', alignItems: 'center', gap: space.md },
  text: { flex: 1, color: colors.text, fontSize: typeScale.bodyLg, lineHeight: 20 },
});
