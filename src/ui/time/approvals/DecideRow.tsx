import { memo, type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { StyleSheet, type Text as TextView, View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { systemClock } from '../../../platform/clock';
import { inheritFocus, readFrom } from '../../../platform/input/focus';
import type { ApprovalRow, DecideIntent } from '../../../time/approvals/approvals';
import {
  balanceAfterLine,
  HOURS_NO_CHANGES,
  hoursChangeText,
  hoursDecideSummary,
  LEAVE_COSTS_NOTHING,
  leaveDecideDays,
  leaveDecideSummary,
  leaveDecideWhen,
} from '../../../time/approvals/approverLines';
import type { TimeInboxItem } from '../../../time/approvals/timeInbox';
import type { TimePresses } from '../../../time/requestPresses';
import type { CalendarDay } from '../../../vocabulary/dates/calendar';
import { MAX_SCHEDULE_NOTE_LEN } from '../../../vocabulary/limits';
import { ActionButton } from '../../controls/ActionButton';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { Text, WrittenText } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { HintLine } from '../kit/HintLine';
import { LiveRegion } from '../kit/LiveRegion';
import { Why } from '../kit/Why';
import { useInFlight } from '../useInFlight';

const REVEAL_AFTER_MS = 50;

interface DecideRowProps {
  readonly row: ApprovalRow;
  /** The number of the tap on a notification that led to this request; null for the others. */
  readonly tap: number | null;
  readonly offline: boolean;
  readonly armed: DecideIntent | undefined;
  readonly typeName: (typeId: string) => string;
  readonly labelFor: (day: CalendarDay) => string;
  readonly gateway: MobileGateway;
  readonly presses: TimePresses;
  readonly onDisarm: () => void;
  readonly onDecide: () => void;
  /** The request goes from the list now, because of a press on this row. */
  readonly onDecided: () => void;
  readonly reveal: (row: View) => void;
}

/** A request that waits for the approver. */
export const DecideRow = memo((props: DecideRowProps) => {
  const { row, tap, offline, armed, typeName, labelFor, gateway, presses, onDisarm, onDecided, reveal } =
    props;
  const { item, who, decide, outLines } = row;
  const [note, setNote] = useState('');
  const [{ busy, error }, flight] = useInFlight(gateway);
  const view = useRef<View>(null);
  const name = useRef<TextView>(null);
  useEffect(() => inheritFocus(view.current, name.current), []);
  const comeIntoView = useCallback(
    () =>
      systemClock.setTimer(REVEAL_AFTER_MS, () => {
        if (!view.current) return;
        reveal(view.current);
        readFrom(name.current);
      }),
    [reveal],
  );
  useEffect(() => (tap === null ? undefined : comeIntoView()), [tap, comeIntoView]);
  useEffect(() => (armed ? comeIntoView() : undefined), [armed, comeIntoView]);

  const send = (approve: boolean) => {
    props.onDecide();
    flight.press({ ...presses.decide(item, approve, note.trim() || undefined), onLanded: onDecided });
  };
  const canDecide = !busy && !offline && decide.state === 'enabled';
  return (
    <View ref={view} style={[styles.row, tap !== null && styles.focused]}>
      <Details row={row} typeName={typeName} labelFor={labelFor} name={name} />
      {outLines.map((line) => (
        <HintLine key={line}>{line}</HintLine>
      ))}
      <Note item={item} />
      {decide.state === 'disabled' && decide.reason && <HintLine>{decide.reason}</HintLine>}
      <LiveRegion assertive>{error !== null && <Why>{error}</Why>}</LiveRegion>
      {decide.state !== 'hidden' && (
        <>
          <TextEntry
            aria-label={`Note on ${who}'s request`}
            placeholder="Note (optional)"
            maxLength={MAX_SCHEDULE_NOTE_LEN}
            value={note}
            onChangeText={setNote}
          />
          {armed ? (
            <Confirm
              who={who}
              intent={armed}
              disabled={!canDecide}
              onDisarm={onDisarm}
              onConfirm={() => {
                onDisarm();
                send(armed === 'approve');
              }}
            />
          ) : (
            <View style={styles.buttons}>
              <ActionButton tone="plain" label="Decline" disabled={!canDecide} onPress={() => send(false)} />
              <ActionButton label="Approve" disabled={!canDecide} onPress={() => send(true)} />
            </View>
          )}
        </>
      )}
    </View>
  );
});

interface DetailsProps extends Pick<DecideRowProps, 'row' | 'typeName' | 'labelFor'> {
  readonly name: RefObject<TextView | null>;
}

function Details({ row: { item, who, ageLine }, typeName, labelFor, name }: DetailsProps) {
  const isLeave = item.kind === 'leave';
  const summary = isLeave
    ? leaveDecideSummary(item.leave, typeName(item.leave.typeId))
    : `Hours change · ${hoursDecideSummary(item.hours)}`;
  const days = isLeave
    ? leaveDecideDays(item.leave)
    : item.hours.changes.map((change) => ({ dayKey: change.dayKey, text: hoursChangeText(change) }));
  const balance = isLeave ? balanceAfterLine(item.leave) : null;
  return (
    <>
      <Text ref={name} style={styles.who}>
        <Text>{who}</Text>
        <Text style={styles.summary}>{` · ${summary}`}</Text>
      </Text>
      {isLeave && item.fromDay !== '' && (
        <Text style={styles.when}>{leaveDecideWhen(item.leave, labelFor)}</Text>
      )}
      <Text style={[styles.age, item.clock === 'overdue' && styles.overdue]}>{ageLine}</Text>
      {days.length === 0 && <HintLine>{isLeave ? LEAVE_COSTS_NOTHING : HOURS_NO_CHANGES}</HintLine>}
      {days.map(({ dayKey, text }) => (
        <HintLine key={dayKey}>{`${labelFor(dayKey)} ${text}`}</HintLine>
      ))}
      {balance !== null && <HintLine>{balance}</HintLine>}
    </>
  );
}

function Note({ item }: { readonly item: TimeInboxItem }) {
  const { note } = item.kind === 'leave' ? item.leave : item.hours;
  return note ? <WrittenText style={styles.note}>{`“${note}”`}</WrittenText> : null;
}

interface ConfirmProps {
  readonly who: string;
  readonly intent: DecideIntent;
  readonly disabled: boolean;
  readonly onDisarm: () => void;
  readonly onConfirm: () => void;
}

function Confirm({ who, intent, disabled, onDisarm, onConfirm }: ConfirmProps) {
  const word = intent === 'approve' ? 'Approve' : 'Decline';
  return (
    <View aria-live="polite" style={styles.confirm}>
      <Text style={styles.question}>{`${word} ${who}’s request?`}</Text>
      <HintLine>From your notification. Add a note above if you like.</HintLine>
      <View style={styles.buttons}>
        <ActionButton tone="plain" label="Not now" onPress={onDisarm} />
        <ActionButton
          tone={intent === 'approve' ? 'accent' : 'plain'}
          label={word}
          spoken={`${word} ${who}’s request`}
          disabled={disabled}
          onPress={onConfirm}
        />
      </View>
    </View>
  );
}

const styles = createStyles({
  row: {
    gap: space.xs,
    paddingVertical: space.md,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
  },
  focused: {
    marginLeft: -space.md,
    paddingLeft: space.md - 3,
    borderLeftWidth: 3,
    borderLeftColor: colors.accentText,
  },
  who: { color: colors.text, fontSize: typeScale.title, fontWeight: '700', lineHeight: 21 },
  summary: { fontWeight: '400' },
  when: { color: colors.text, fontSize: typeScale.bodyLg },
  age: { color: colors.textFaint, fontSize: typeScale.body },
  overdue: { color: colors.warning, fontWeight: '700' },
  note: { color: colors.textDim, fontSize: typeScale.bodyLg, fontStyle: 'italic', lineHeight: 20 },
  buttons: { flexDirection: 'row', justifyContent: 'flex-end', gap: space.sm, paddingTop: space.xs },
  confirm: { gap: space.xs, padding: space.md, borderRadius: radius.sm, backgroundColor: colors.bg },
  question: { color: colors.text, fontSize: typeScale.title, fontWeight: '700' },
});
