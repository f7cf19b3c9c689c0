import { useState } from 'react';
import { Pressable, View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { MAX_CUSTOM_STATUS_LEN } from '../../../vocabulary/limits';
import type { CustomStatus } from '../../../vocabulary/people/people';
import {
  CUSTOM_STATUS_PLACEMENT,
  customStatusExpiryHint,
  expiryFromPreset,
  normaliseCustomStatus,
  presetFromExpiry,
  STATUS_DURATIONS,
} from '../../../vocabulary/people/presence';
import { IconButton } from '../../controls/IconButton';
import { SettingsSegmented } from '../../controls/settings/SettingsSegmented';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { EmojiPicker } from '../../emoji/picker/EmojiPicker';
import { Icon } from '../../Icon';
import { closeWithKeyboard } from '../../keyboard/closeWithKeyboard';
import { useKeyboardHeight } from '../../keyboard/height';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetActions } from '../../overlays/SheetActions';
import { SheetHead } from '../../overlays/SheetHead';
import { SheetRow } from '../../overlays/SheetRow';
import { Text } from '../../Text';
import { colors, iconSize, radius, space } from '../../theme';

const DURATIONS = STATUS_DURATIONS.map(({ id, label }) => ({ value: id, label }));

interface CustomStatusSheetProps {
  readonly initial: CustomStatus | undefined;
  /** Null clears the status. */
  readonly onSave: (status: CustomStatus | null) => void;
  readonly onClose: () => void;
}

export function CustomStatusSheet({ initial, onSave, onClose }: CustomStatusSheetProps) {
  const [firstDuration] = useState(() => presetFromExpiry(initial?.expiresAt ?? null, systemClock.now()));
  const [emoji, setEmoji] = useState(initial?.emoji);
  const [text, setText] = useState(initial?.text ?? '');
  const [chosenDuration, setDuration] = useState<string>();
  const duration = chosenDuration ?? firstDuration;
  const [picking, setPicking] = useState(false);
  const keyboard = useKeyboardHeight();
  const close = closeWithKeyboard(onClose);
  const save = (status: CustomStatus | null) => {
    close();
    onSave(status);
  };
  const statusAt = (now: number) =>
    normaliseCustomStatus({ emoji, text, expiresAt: expiryFromPreset(duration, now) }, now);

  if (picking) {
    const toForm = () => setPicking(false);
    return (
      <BottomSheet accessibilityLabel="Pick an emoji" onBack={toForm} onClose={close}>
        <SheetHead title="Pick an emoji" />
        <View style={styles.picker}>
          <EmojiPicker
            onPick={(picked) => {
              setEmoji(picked);
              toForm();
            }}
          />
        </View>
        <SheetRow icon="back" label="Back" onClose={toForm} onPress={() => {}} />
      </BottomSheet>
    );
  }

  const now = systemClock.now();
  // Choosing the marked duration again renews the status.
  const changed =
    emoji !== initial?.emoji || text.trim() !== (initial?.text ?? '') || chosenDuration !== undefined;
  return (
    <BottomSheet
      scrollable
      accessibilityLabel="Set a status"
      extraBottomPad={keyboard}
      onClose={close}
      footer={
        <SheetActions
          destructive={initial && { label: 'Clear', onPress: () => save(null) }}
          cancel={close}
          primary={{
            label: 'Save',
            disabled: !changed,
            onPress: () => save(statusAt(systemClock.now()) ?? null),
          }}
        />
      }
    >
      <SheetHead
        title="Set a status"
        hint={`Your friends and anyone you share a group or community with will see this. ${CUSTOM_STATUS_PLACEMENT}`}
      />
      <View style={styles.line}>
        <Pressable
          role="button"
          aria-label={emoji ? 'Change emoji' : 'Pick an emoji'}
          onPress={() => setPicking(true)}
          style={({ pressed }) => [styles.emoji, pressed && styles.pressed]}
        >
          {emoji ? (
            <Text style={styles.emojiText}>{emoji}</Text>
          ) : (
            <Icon name="smile" size={iconSize.md} color={colors.textDim} />
          )}
        </Pressable>
        <TextEntry
          value={text}
          onChangeText={setText}
          maxLength={MAX_CUSTOM_STATUS_LEN}
          placeholder="What's happening?"
          aria-label="Status text"
          style={styles.field}
        />
        {emoji && (
          <IconButton
            name="close"
            variant="plain"
            size={32}
            accessibilityLabel="Remove emoji"
            onPress={() => setEmoji(undefined)}
          />
        )}
      </View>
      <View style={styles.durations}>
        <SettingsSegmented
          label="Clear after"
          options={DURATIONS}
          value={duration}
          onChange={setDuration}
          hint={customStatusExpiryHint(changed ? statusAt(now) : initial, now)}
        />
      </View>
    </BottomSheet>
  );
}

const styles = createStyles({
  picker: { height: 360, flexShrink: 1 },
  line: { flexDirection: 'row', alignItems: 'center', gap: space.sm, paddingHorizontal: space.md },
  emoji: {
    width: 44,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.sm,
    backgroundColor: colors.bgInput,
  },
  pressed: { opacity: 0.65 },
  emojiText: { fontSize: 24 },
  field: { flex: 1 },
  // Aligns the choices with the text field above.
  durations: { marginHorizontal: -space.xs },
});
