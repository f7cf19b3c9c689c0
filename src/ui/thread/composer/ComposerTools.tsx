// The buttons inside the composer's field.
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { keepsFieldFocus } from '../../browserProps';
import { HitArea } from '../../controls/HitArea';
import { IconButton } from '../../controls/IconButton';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';
import type { ComposerMedia } from '../media/mediaSend';
import type { EmojiDrawerState } from '../threadTypes';
import { AttachSheet } from './AttachSheet';
import { type AttachAction, attachActions, paperclipBehaviour, paperclipLabel } from './composerRules';

export const TOOL = 40;

const EMOJI_TOOL: Readonly<Record<EmojiDrawerState, string>> = {
  off: 'Pick an emoji',
  browse: 'Show the keyboard',
  search: 'Close emoji search',
};

export function EmojiTool({
  drawer,
  onPress,
}: {
  readonly drawer: EmojiDrawerState;
  readonly onPress: () => void;
}) {
  return (
    <View {...keepsFieldFocus}>
      <IconButton
        name={drawer === 'off' ? 'smile' : 'keyboard'}
        variant="plain"
        size={TOOL}
        accessibilityLabel={EMOJI_TOOL[drawer]}
        testID="composer-emoji"
        onPress={onPress}
      />
    </View>
  );
}

interface AttachToolProps {
  readonly media: ComposerMedia;
  readonly onAttachFile: (() => void) | undefined;
}

export function AttachTool({ media, onAttachFile }: AttachToolProps) {
  const [isOpen, setOpen] = useState(false);
  const { attachable, filesEnabled, videos, full } = media;
  const actions = attachActions({ attachable, filesEnabled, legacyFile: onAttachFile !== undefined });
  const behaviour = paperclipBehaviour(actions);
  if (behaviour === 'hidden') return null;
  const run = (action: AttachAction) =>
    action.fileMode === 'transfer' ? onAttachFile?.() : media.attach(action);
  return (
    <>
      <IconButton
        name="paperclip"
        variant="plain"
        size={TOOL}
        disabled={full && actions.every(({ fileMode }) => fileMode !== 'transfer')}
        accessibilityLabel={paperclipLabel(actions, videos)}
        testID="composer-attach"
        onPress={() => (behaviour === 'direct' ? run(actions[0]!) : setOpen(true))}
      />
      {isOpen && (
        <AttachSheet
          actions={actions}
          disabled={full}
          videos={videos}
          onPick={run}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}

export const CameraTool = ({ media }: { readonly media: ComposerMedia }) => (
  <IconButton
    name="camera"
    variant="plain"
    size={TOOL}
    disabled={media.full}
    accessibilityLabel={media.videos ? 'Take a photo or video' : 'Take a photo'}
    testID="composer-camera"
    onPress={() => media.attach({ key: 'camera' })}
  />
);

export const FormatTool = ({
  isOpen,
  onPress,
}: {
  readonly isOpen: boolean;
  readonly onPress: () => void;
}) => (
  <Pressable
    role="button"
    aria-label={isOpen ? 'Hide formatting' : 'Show formatting'}
    aria-expanded={isOpen}
    testID="composer-format"
    onPress={onPress}
    style={({ pressed }) => [styles.format, pressed && styles.pressed]}
    {...keepsFieldFocus}
  >
    <HitArea y={4} />
    <Text style={[styles.formatText, isOpen && styles.formatOpen]}>Aa</Text>
  </Pressable>
);

const styles = StyleSheet.create({
  format: { width: TOOL, height: TOOL, alignItems: 'center', justifyContent: 'center' },
  formatText: { color: colors.textFaint, fontSize: typeScale.title, fontWeight: '600' },
  formatOpen: { color: colors.text },
  pressed: { opacity: 0.65 },
});
