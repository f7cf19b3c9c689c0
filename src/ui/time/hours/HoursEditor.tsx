import { useState } from 'react';
import { View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { blockEnd, dayBlockMinutes } from '../../../time/hours/dayBlocks';
import { formatMinutes, minutesToHhmm } from '../../../time/hours/durations';
import type { HoursEditorModel, HoursEditorState } from '../../../time/hours/hoursEditor';
import { hoursEditHint, restWarningText } from '../../../time/hours/hoursEditorRules';
import { describeDayRules } from '../../../time/hours/workingRuleTexts';
import type { DayEdit } from '../../../time/records';
import type { Community } from '../../../vocabulary/community/communities';
import { MAX_BLOCKS_PER_DAY, MAX_SCHEDULE_NOTE_LEN } from '../../../vocabulary/limits';
import { ActionButton } from '../../controls/ActionButton';
import { FieldLabel } from '../../controls/Choice';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { DayRangeCalendar } from '../DayRangeCalendar';
import { HintLine } from '../kit/HintLine';
import { LoadLine } from '../kit/LoadLine';
import { OwnerOrAbove } from '../leave/OwnerOrAbove';
import { DayBlocksEditor } from './DayBlocksEditor';
import { DayPanel } from './DayPanel';
import { FocusHeading } from './FocusHeading';
import { HeadingFocusContext, useHeadingFocus } from './headingFocus';
import { ShortenedLine, ShorterDayPicker } from './ShorterDay';

const START = 'start';

interface FormProps {
  readonly shown: HoursEditorState;
  readonly editor: HoursEditorModel;
}

interface HoursEditorProps extends FormProps {
  readonly gateway: MobileGateway;
  readonly community: Community;
  readonly selfId: string;
  /** Whether hours are moved between days; otherwise one day is made shorter. */
  readonly swaps: boolean;
}

/** Changes the member's own hours on particular days. */
export function HoursEditor({ gateway, community, selfId, swaps, shown, editor }: HoursEditorProps) {
  if (!shown.hoursReady) {
    const { offline, loadTimedOut } = shown;
    return loadTimedOut ? (
      <LoadLine offline={offline} text="Your working hours did not load." onRetry={editor.retryLoad} />
    ) : (
      <LoadLine offline={offline} text="Loading…" />
    );
  }
  if (!shown.hasSchedule) {
    const { ownerId } = community;
    const owner = gateway.communities.rosters.get(community.id)?.get(ownerId)?.displayName ?? null;
    return (
      <HintLine>
        You do not have a working schedule in this company yet.{' '}
        {ownerId === selfId ? (
          'As the owner you can enter your own contract on Rozerivu on your computer, under People › Org chart.'
        ) : (
          <OwnerOrAbove
            ownerName={owner}
            what="working hours"
            does=", has to add one before it can be changed."
          />
        )}
      </HintLine>
    );
  }
  return <HoursForm swaps={swaps} shown={shown} editor={editor} />;
}

function HoursForm({ swaps, shown, editor }: FormProps & Pick<HoursEditorProps, 'swaps'>) {
  const { edits, anchorDay, makeUp, owed, labelFor } = shown;
  const focus = useHeadingFocus();
  const { moveTo } = focus;
  const [isAdding, setAdding] = useState(false);
  const [isChoosing, setChoosing] = useState(false);
  const hasEdits = edits.length > 0;

  const add = (day: string) => {
    if (!editor.addEditDay(day)) return;
    setAdding(false);
    moveTo(day);
  };
  const remove = (day: string) => {
    setAdding(false);
    editor.removeDay(day);
    moveTo(edits.find((edit) => edit.dayKey !== day)?.dayKey ?? START);
  };

  return (
    <HeadingFocusContext value={focus}>
      {swaps && <HintLine>{hoursEditHint(shown.hasFlexDays, shown.canManageOwnSchedule)}</HintLine>}
      {!swaps && (!anchorDay || isChoosing) && (
        <ShorterDayPicker
          shown={shown}
          editor={editor}
          onDone={(day) => {
            setChoosing(false);
            moveTo(day);
          }}
        />
      )}
      {!swaps && anchorDay && !isChoosing && (
        <ShortenedLine
          day={anchorDay}
          shown={shown}
          onChange={() => {
            setChoosing(true);
            moveTo(START);
          }}
        />
      )}
      {edits.map((edit) => (
        <EditedDay
          key={edit.dayKey}
          edit={edit}
          shown={shown}
          editor={editor}
          moveTo={moveTo}
          onRemove={() => remove(edit.dayKey)}
        />
      ))}
      {makeUp.length > 0 && (
        <View style={styles.field}>
          <FieldLabel>Make it up on</FieldLabel>
          {makeUp.map((slot) => (
            <ActionButton
              tone="plain"
              key={slot.dayKey}
              label={`+${formatMinutes(owed)} on ${labelFor(slot.dayKey)}, until ${minutesToHhmm(blockEnd(slot.blocks.at(-1)!))}`}
              onPress={() => {
                editor.addMakeUp(slot);
                moveTo(slot.dayKey);
              }}
            />
          ))}
        </View>
      )}
      {(swaps || anchorDay) && (
        <AddDay
          title={swaps ? 'Add a day' : 'Make it up on another day'}
          label={swaps ? 'Add another day' : 'Make it up on another day'}
          open={isAdding || (swaps && !hasEdits)}
          headingOf={swaps ? START : 'add'}
          shown={shown}
          onOpen={() => setAdding(true)}
          onPick={add}
        />
      )}
      {shown.restWarnings.map((violation) => {
        const text = restWarningText(violation, shown.labelFor);
        return (
          <Text key={text} style={styles.warning}>
            {text}
          </Text>
        );
      })}
      {hasEdits && (!shown.direct || shown.note !== '') && (
        <View style={styles.field}>
          <FieldLabel>Why (optional)</FieldLabel>
          <TextEntry
            aria-label="Why (optional)"
            maxLength={MAX_SCHEDULE_NOTE_LEN}
            value={shown.note}
            onChangeText={editor.setNote}
          />
        </View>
      )}
      {hasEdits && (
        <View style={styles.buttons}>
          <ActionButton
            tone="plain"
            label="Discard"
            disabled={shown.pending}
            onPress={() => {
              editor.discard();
              setAdding(false);
              moveTo(START);
            }}
          />
        </View>
      )}
    </HeadingFocusContext>
  );
}

interface EditedDayProps extends FormProps {
  readonly edit: DayEdit;
  readonly moveTo: (name: string) => void;
  readonly onRemove: () => void;
}

function EditedDay({ edit, shown, editor, moveTo, onRemove }: EditedDayProps) {
  const { dayKey, blocks } = edit;
  const name = shown.labelFor(dayKey);
  const rules = shown.rulesFor(dayKey);
  const minutes = rules?.flex ? dayBlockMinutes(shown.effectiveFor(dayKey) ?? []) : undefined;
  const removeButton = (
    <ActionButton
      tone="plain"
      label="Remove this day"
      spoken={`Remove ${name} from this change`}
      onPress={onRemove}
    />
  );
  if (blocks === null) {
    return (
      <DayPanel name={name} headingOf={dayKey} figure="back to normal">
        <View style={styles.buttons}>
          <ActionButton
            tone="plain"
            label="Edit the hours instead"
            onPress={() => {
              editor.editInstead(dayKey);
              moveTo(dayKey);
            }}
          />
          {removeButton}
        </View>
      </DayPanel>
    );
  }
  return (
    <DayBlocksEditor
      name={name}
      headingOf={dayKey}
      blocks={blocks}
      rulesLine={rules && describeDayRules(rules, minutes)}
      onChange={(next) => {
        // The pressed button disappears, and the focus would be lost with it.
        const isGone =
          next.length < blocks.length || (next.length > blocks.length && next.length >= MAX_BLOCKS_PER_DAY);
        editor.setEditBlocks(dayKey, next);
        if (isGone) moveTo(dayKey);
      }}
    >
      {shown.deviations.has(dayKey) && (
        <ActionButton
          tone="plain"
          label="Revert to my normal week"
          onPress={() => {
            editor.setEditBlocks(dayKey, null);
            moveTo(dayKey);
          }}
        />
      )}
      {removeButton}
    </DayBlocksEditor>
  );
}

interface AddDayProps {
  readonly title: string;
  readonly label: string;
  readonly open: boolean;
  readonly headingOf: string;
  readonly shown: HoursEditorState;
  readonly onOpen: () => void;
  readonly onPick: (day: string) => void;
}

function AddDay({ title, label, open, headingOf, shown, onOpen, onPick }: AddDayProps) {
  if (!open) return <ActionButton tone="plain" label={label} onPress={onOpen} />;
  return (
    <View style={styles.field}>
      <FocusHeading name={headingOf}>{title}</FocusHeading>
      <DayRangeCalendar
        single
        from=""
        to=""
        minDay={shown.firstDay}
        maxDay={shown.lastDay}
        todayKey={shown.todayKey}
        onChange={onPick}
      />
    </View>
  );
}

const styles = createStyles({
  field: { gap: space.sm },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
  warning: { color: colors.warning, fontSize: typeScale.bodyLg, lineHeight: 20 },
});
