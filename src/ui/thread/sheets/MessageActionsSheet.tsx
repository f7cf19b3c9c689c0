import { useState } from 'react';
import { ScrollView, useWindowDimensions, View } from 'react-native';
import { useStore } from '../../../state/hooks/useStore';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { EmojiButton } from '../../emoji/picker/EmojiButton';
import { EmojiPicker } from '../../emoji/picker/EmojiPicker';
import { bumpEmojiRecent, skinToneStore } from '../../emoji/picker/emojiStore';
import { applySkinTone } from '../../emoji/skinTone';
import { useEmojiCatalogue } from '../../emoji/useEmojiCatalogue';
import type { IconName } from '../../Icon';
import { useKeyboardHeight } from '../../keyboard/height';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetRow } from '../../overlays/SheetRow';
import { Text } from '../../Text';
import { colors, space, touch, typeScale } from '../../theme';

const QUICK_REACTIONS = ['👍', '❤️', '😂', '😮', '😢', '🙏', '🔥', '🎉'] as const;

const QUICK_WIDTH = 40;
/** Width of the button for all other emoji, and of the edges of the sheet. */
const BESIDE_QUICK = 60;

const PICKER_SHARE = 0.75;
/** Minimum height of the picker, for windows that become smaller when the keyboard opens. */
const LEAST_PICKER = 560;

export interface MessageAction {
  readonly key: string;
  readonly label: string;
  readonly icon: IconName;
  readonly danger?: boolean;
  readonly onPress: () => void;
}

interface MessageActionsSheetProps {
  /** Absent when the person may not react. */
  readonly onReact?: (emoji: string) => void;
  readonly onClose: () => void;
  readonly actions?: readonly MessageAction[];
  readonly note?: string;
}

/** What can be done with one message: reactions first, then the rest. */
export function MessageActionsSheet({ onReact, onClose, actions = [], note }: MessageActionsSheetProps) {
  const [picking, setPicking] = useState(false);
  const { height: windowHeight } = useWindowDimensions();
  const keyboard = useKeyboardHeight();
  const react = (emoji: string) => {
    bumpEmojiRecent(emoji);
    onReact?.(emoji);
    onClose();
  };
  return (
    <BottomSheet
      accessibilityLabel="Message actions"
      onClose={onClose}
      onBack={picking ? () => setPicking(false) : onClose}
      extraBottomPad={picking ? keyboard : 0}
      // Above a keyboard, the sheet takes the greatest height that a sheet may have.
      sheetStyle={
        picking && { height: keyboard > 0 ? '100%' : Math.max(LEAST_PICKER, windowHeight * PICKER_SHARE) }
      }
    >
      {note !== undefined && <Text style={styles.note}>{note}</Text>}
      {onReact && <QuickReactions picking={picking} onReact={react} onToggle={() => setPicking(!picking)} />}
      {picking && <EmojiPicker onPick={react} autoFocusSearch />}
      {!picking && actions.length > 0 && (
        <ScrollView style={styles.actions}>
          {actions.map(({ key, ...action }) => (
            <SheetRow key={key} testID={`msg-action-${key}`} onClose={onClose} {...action} />
          ))}
        </ScrollView>
      )}
    </BottomSheet>
  );
}

interface QuickReactionsProps {
  readonly picking: boolean;
  readonly onReact: (emoji: string) => void;
  readonly onToggle: () => void;
}

function QuickReactions({ picking, onReact, onToggle }: QuickReactionsProps) {
  // Loads the emoji table in advance, so that the picker opens without delay.
  useEmojiCatalogue();
  const tone = useStore(skinToneStore);
  const room = useWindowDimensions().width - BESIDE_QUICK;
  const width = Math.min(QUICK_WIDTH, room / QUICK_REACTIONS.length);
  return (
    <View style={styles.quick}>
      {QUICK_REACTIONS.map((base) => {
        const emoji = applySkinTone(base, tone);
        return (
          <EmojiButton
            key={base}
            emoji={emoji}
            width={width}
            height={touch.min}
            fontSize={0.675 * width}
            onPress={() => onReact(emoji)}
          />
        );
      })}
      <IconButton
        name="plus"
        variant={picking ? 'accent' : 'ghost'}
        expanded={picking}
        accessibilityLabel={picking ? 'Hide all emoji' : 'Pick another emoji'}
        onPress={onToggle}
      />
    </View>
  );
}

const styles = createStyles({
  note: {
    paddingHorizontal: space.md,
    paddingBottom: space.sm,
    color: colors.textDim,
    fontSize: typeScale.meta,
  },
  quick: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    paddingHorizontal: space.xs,
    paddingBottom: space.sm,
  },
  actions: { flexGrow: 0, flexShrink: 1 },
});
