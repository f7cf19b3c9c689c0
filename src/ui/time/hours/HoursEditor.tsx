import { useEffect, useState } from 'react';
import { View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { systemClock } from '../../../platform/clock';
import { useLatest } from '../../../state/hooks/useLatest';
import { TIME_REFUSALS } from '../../../time/approvals/timeRefusals';
import { blockEnd, dayBlockMinutes } from '../../../time/hours/dayBlocks';
import { formatMinutes, minutesToHhmm } from '../../../time/hours/durations';
import {
  createHoursEditor,
  type HoursEditor as Editor,
  type HoursEditorState,
} from '../../../time/hours/hoursEditor';
import {
  HOURS_OFFLINE,
  hoursEditHint,
  hoursSubmitLabel,
  restWarningText,
  SAME_DAY_ASK_WARNING,
} from '../../../time/hours/hoursEditorRules';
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
import { LiveRegion } from '../kit/LiveRegion';
import { LoadLine } from '../kit/LoadLine';
import { OwnerOrAbove } from '../leave/OwnerOrAbove';
import { useScreenModel } from '../useScreenModel';
import { DayBlocksEditor } from './DayBlocksEditor';
import { DayPanel } from './DayPanel';
import { FocusHeading } from './FocusHeading';
import { HeadingFocusContext, useHeadingFocus } from './headingFocus';
import { ShortenedLine, ShorterDayPicker } from './ShorterDay';

const START = 'start';

interface HoursEditorProps {
  readonly gateway: MobileGateway;
  readonly community: Community;
  readonly selfId: string;
  /** Each is an editor of its own. */
  readonly kind: 'shorter' | 'swap';
  /** A change that was sent has shown up. */
  readonly onDone: () => void;
  /** Told while a change is on its way, and that it no longer is when the editor goes. */
  readonly onPendingChange: (pending: boolean) => void;
  /** Told why the last press came to nothing: the editor is longer than the sheet that it stands in. */
  readonly onErrorChange: (error: string | null) => void;
}

/** Changes the member's own hours on particular days. */
export function HoursEditor(props: HoursEditorProps) {
  const { gateway, community, selfId, kind, onDone, onPendingChange, onErrorChange } = props;
  const settled = useLatest(onDone);
  const [shown, editor] = useScreenModel(() =>
    createHoursEditor(
      gateway,
      community,
      selfId,
      { shorter: kind === 'shorter', onSettled: () => settled.current() },
      systemClock,
    ),
  );
  const { pending, error } = shown;
  useEffect(() => {
    onPendingChange(pending);
    return () => onPendingChange(false);
  }, [pending, onPendingChange]);
  useEffect(() => {
    onErrorChange(error);
    return () => onErrorChange(null);
  }, [error, onErrorChange]);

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
  return <HoursForm kind={kind} shown={shown} editor={editor} />;
}

interface FormProps {
  readonly shown: HoursEditorState;
  readonly editor: Editor;
}

function HoursForm({ kind, shown, editor }: FormProps & Pick<HoursEditorProps, 'kind'>) {
  const { edits, anchorDay, makeUp, owed, labelFor } = shown;
  const focus = useHeadingFocus();
  const { moveTo } = focus;
  const [isAdding, setAdding] = useState(false);
  const [isChoosing, setChoosing] = useState(false);
  const swaps = kind === 'swap';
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
      <LiveRegion>
        {hasEdits && (
          <Text style={[styles.tally, (shown.net !== 0 || !shown.hasRealChange) && styles.warning]}>
            {shown.tally}
          </Text>
        )}
      </LiveRegion>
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
      <Checks shown={shown} editor={editor} />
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
          <ActionButton
            label={hoursSubmitLabel(shown.pending, shown.direct)}
            disabled={!shown.canSubmit}
            onPress={editor.submit}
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
        // The button that was pressed goes with these.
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

/** What speaks against the change, and the note that goes with it. */
function Checks({ shown, editor }: FormProps) {
  const { edits, restWarnings, sameDayAsk, direct, note, longDay, shapeError, ruleErrors, error } = shown;
  const hasEdits = edits.length > 0;
  const warnings = [
    ...restWarnings.map((violation) => restWarningText(violation, shown.labelFor)),
    ...(sameDayAsk ? [SAME_DAY_ASK_WARNING] : []),
  ];
  const faults = [
    ...(longDay ? [TIME_REFUSALS.dayTooLong(longDay)] : []),
    ...(shapeError && !error ? [shapeError] : []),
    ...ruleErrors,
  ];
  return (
    <>
      {warnings.map((text) => (
        <Text key={text} style={styles.warning}>
          {text}
        </Text>
      ))}
      {hasEdits && (!direct || note !== '') && (
        <View style={styles.field}>
          <FieldLabel>Why (optional)</FieldLabel>
          <TextEntry
            aria-label="Why (optional)"
            maxLength={MAX_SCHEDULE_NOTE_LEN}
            value={note}
            onChangeText={editor.setNote}
          />
        </View>
      )}
      <LiveRegion>
        {hasEdits &&
          faults.map((text) => (
            <Text key={text} style={styles.fault}>
              {text}
            </Text>
          ))}
      </LiveRegion>
      {hasEdits && shown.offline && <HintLine>{HOURS_OFFLINE}</HintLine>}
    </>
  );
}

const styles = createStyles({
  field: { gap: space.sm },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
  tally: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  warning: { color: colors.warning, fontSize: typeScale.bodyLg, lineHeight: 20 },
  fault: { color: colors.dangerText, fontSize: typeScale.bodyLg, lineHeight: 20 },
});
