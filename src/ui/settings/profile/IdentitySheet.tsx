import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { randomBelow } from '../../../platform/crypto/random';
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
  /** Name and number, as in `Ada#0042`. */
  readonly username: string;
  readonly lastIdentityChangeAt: number | null;
  /** The server's last refusal, of this change or of a friend request. */
  readonly friendError: string | null;
  readonly clearError: () => void;
  /** `discriminator` is given only if the number changes. Returns false if the server can't be reached. */
  readonly onSubmit: (displayName: string, discriminator?: string) => boolean;
  readonly onClose: () => void;
}

/**
 * Changes the name and the number by which others find the person; possible only once in a while, and confirmed first.
 */
export function IdentitySheet(props: IdentitySheetProps) {
  const { displayName, username, lastIdentityChangeAt, friendError, clearError, onSubmit } = props;
  const currentNumber = numberOf(username);
  const [name, setName] = useState(displayName);
  const [number, setNumber] = useState(currentNumber);
  /** The old handle while its change waits for the server; null otherwise. */
  const [savingAs, setSavingAs] = useState<string | null>(null);
  const [unanswered, setUnanswered] = useState(false);
  const saving = savingAs !== null;
  const close = closeWithKeyboard(props.onClose);
  const latestClose = useLatest(close);
  const latestClear = useLatest(clearError);
  const keyboard = useKeyboardHeight();

  // Clears an error that another screen has left, and this sheet's own when it closes.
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
  // The handle was changed on another device, or a late answer has arrived: show the new one.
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
            // Accepts the digits of any script and keeps them as typed: the keyboard may still be composing them.
            setNumber(text.replace(/\P{Nd}/gu, '').slice(0, DISCRIMINATOR_LEN));
            setUnanswered(false);
          }}
          inputMode="numeric"
          // Typed digits would mix with the old ones behind the caret.
          selectTextOnFocus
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
  line: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: space.xs,
    paddingHorizontal: space.md,
  },
  name: { flex: 1, minWidth: 128 },
  /** A minimum only: larger text needs more width. */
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
