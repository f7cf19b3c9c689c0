import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { randomBelow } from '../../../platform/random';
import { useLatest } from '../../../state/hooks/useLatest';
import { WAITER_TIMEOUT_MS } from '../../../vocabulary/chat/timing';
import { numericDate } from '../../../vocabulary/dates/timeLabels';
import {
  DISCRIMINATOR_LEN,
  IDENTITY_CHANGE_COOLDOWN_DAYS,
  IDENTITY_CHANGE_COOLDOWN_MS,
  MAX_DISPLAY_NAME_LEN,
  MIN_DISPLAY_NAME_LEN,
} from '../../../vocabulary/limits';
import {
  FAKE_TAG_NAME_PROBLEM,
  fakesTagAsNewName,
  identityChangeConfirmText,
  sanitizeSingleLineName,
} from '../../../vocabulary/people/names';
import { plainDigits } from '../../../vocabulary/text';
import { growsWithText } from '../../browserProps';
import { ActionButton } from '../../controls/ActionButton';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { closeWithKeyboard } from '../../keyboard/closeWithKeyboard';
import { useKeyboardHeight } from '../../keyboard/height';
import { systemKeyboard } from '../../keyboard/systemKeyboard';
import { CANCEL, showAlert } from '../../overlays/alert';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetActions } from '../../overlays/SheetActions';
import { SheetHead } from '../../overlays/SheetHead';
import { friendErrorText, isIdentityError } from '../../people/friendTexts';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';

const TITLE = 'Display name and number';
const NO_RESPONSE = 'No response from the server — try again.';

const numberOf = (username: string) => username.slice(username.lastIndexOf('#') + 1);
const rollNumber = () => String(randomBelow(10 ** DISCRIMINATOR_LEN)).padStart(DISCRIMINATOR_LEN, '0');

interface IdentitySheetProps {
  readonly displayName: string;
  /** The handle. */
  readonly username: string;
  readonly lastIdentityChangeAt: number | null;
  /** Why the last change was refused, or something that concerns friends. */
  readonly friendError: string | null;
  readonly clearError: () => void;
  /** The number only when it changes. False when the server can't hear of it now. */
  readonly onSubmit: (displayName: string, discriminator?: string) => boolean;
  readonly onClose: () => void;
}

/** Changes the name and the number by which others find the person: seldom, and only after a question. */
export function IdentitySheet(props: IdentitySheetProps) {
  const { displayName, username, lastIdentityChangeAt, friendError, clearError, onSubmit } = props;
  const currentNumber = numberOf(username);
  const [name, setName] = useState(displayName);
  const [number, setNumber] = useState(currentNumber);
  /** The handle that is being given up. */
  const [savingAs, setSavingAs] = useState<string | null>(null);
  const [unanswered, setUnanswered] = useState(false);
  const saving = savingAs !== null;
  const close = closeWithKeyboard(props.onClose);
  const latestClose = useLatest(close);
  const latestClear = useLatest(clearError);
  const keyboard = useKeyboardHeight();

  // An error that another screen has left, or that this one leaves, belongs nowhere else.
  useEffect(() => {
    const { current: clear } = latestClear;
    clear();
    return clear;
  }, [latestClear]);

  const identityError = friendError !== null && isIdentityError(friendError) ? friendError : null;
  const taken = saving && username !== savingAs;
  useEffect(() => {
    if (taken) latestClose.current();
  }, [taken, latestClose]);
  useEffect(() => {
    if (identityError) setSavingAs(null);
  }, [identityError]);
  useEffect(() => {
    if (!saving) return;
    return systemClock.setTimer(WAITER_TIMEOUT_MS, () => {
      setSavingAs(null);
      setUnanswered(true);
    });
  }, [saving]);
  // A change made elsewhere, or one that was answered late.
  const [shownHandle, setShownHandle] = useState(username);
  if (!saving && shownHandle !== username) {
    setShownHandle(username);
    setName(displayName);
    setNumber(currentNumber);
    setUnanswered(false);
  }

  const unlocksAt = lastIdentityChangeAt === null ? 0 : lastIdentityChangeAt + IDENTITY_CHANGE_COOLDOWN_MS;
  const locked = systemClock.now() < unlocksAt;
  const unlockNote = `You can change this again on ${numericDate(unlocksAt)}.`;
  const cleanName = sanitizeSingleLineName(name, MAX_DISPLAY_NAME_LEN);
  const fakesTag = fakesTagAsNewName(name, displayName);
  const typedNumber = plainDigits(number);
  const newNumber = typedNumber === currentNumber ? undefined : typedNumber;
  const canSave =
    !locked &&
    !saving &&
    (cleanName !== displayName || newNumber !== undefined) &&
    cleanName.length >= MIN_DISPLAY_NAME_LEN &&
    number.length === DISCRIMINATOR_LEN &&
    !fakesTag;

  const submit = () => {
    setUnanswered(false);
    if (onSubmit(cleanName, newNumber)) setSavingAs(username);
    else setUnanswered(true);
  };
  const latestSubmit = useLatest(() => canSave && submit());
  const save = () => {
    systemKeyboard.dismiss();
    const { title, body, confirm } = identityChangeConfirmText(cleanName, newNumber, systemClock.now());
    showAlert(title, body, [CANCEL, { text: confirm, onPress: () => latestSubmit.current() }]);
  };

  const problem = fakesTag
    ? FAKE_TAG_NAME_PROBLEM
    : (friendErrorText(identityError) ?? (unanswered ? NO_RESPONSE : null));
  const fieldsLocked = locked || saving;
  const field = {
    readOnly: fieldsLocked,
    'aria-disabled': fieldsLocked,
    accessibilityHint: locked ? unlockNote : saving ? 'Saving your change.' : undefined,
  };
  return (
    <BottomSheet
      scrollable
      accessibilityLabel={TITLE}
      extraBottomPad={keyboard}
      onClose={close}
      footer={
        <SheetActions
          cancel={close}
          primary={{ label: saving ? 'Saving…' : 'Save', disabled: !canSave, onPress: save }}
        />
      }
    >
      <SheetHead
        title={TITLE}
        hint={`Your handle is ${username}. After you change it, you have to wait ${IDENTITY_CHANGE_COOLDOWN_DAYS} days before you can change it again. Roll picks a random number for you.`}
      />
      <View style={styles.line}>
        <TextEntry
          {...field}
          value={name}
          onChangeText={(text) => {
            setName(text);
            setUnanswered(false);
          }}
          maxLength={MAX_DISPLAY_NAME_LEN}
          placeholder="Display name"
          aria-label="Display name"
          style={[styles.name, fieldsLocked && styles.dimmed]}
        />
        <Text style={styles.sign}>#</Text>
        <TextEntry
          {...field}
          value={number}
          onChangeText={(text) => {
            // In the digits of the person's keyboard, which may still be composing them.
            setNumber(text.replace(/\P{Nd}/gu, '').slice(0, DISCRIMINATOR_LEN));
            setUnanswered(false);
          }}
          inputMode="numeric"
          placeholder="0000"
          aria-label="Number"
          style={[styles.number, growsWithText, fieldsLocked && styles.dimmed]}
        />
        <ActionButton
          tone="quiet"
          label="Roll"
          spoken="Pick a random number"
          disabled={fieldsLocked}
          onPress={() => {
            setNumber(rollNumber());
            setUnanswered(false);
          }}
        />
      </View>
      {locked && <Text style={[styles.note, styles.locked]}>{unlockNote}</Text>}
      <View aria-live="polite">{!locked && problem && <Text style={styles.note}>{problem}</Text>}</View>
    </BottomSheet>
  );
}

const styles = createStyles({
  line: { flexDirection: 'row', alignItems: 'center', gap: space.xs, paddingHorizontal: space.md },
  name: { flex: 1 },
  /** As wide as its digits, which some people have larger. */
  number: { minWidth: 68, textAlign: 'center' },
  dimmed: { opacity: 0.5 },
  sign: { color: colors.textDim, fontSize: typeScale.titleLg },
  note: {
    paddingTop: space.sm,
    paddingHorizontal: space.md,
    color: colors.dangerText,
    fontSize: typeScale.body,
    lineHeight: 18,
  },
  locked: { color: colors.warning },
});
