import { useEffect, useState } from 'react';
import { ActivityIndicator, Pressable, ScrollView, StyleSheet, View } from 'react-native';
import type { PickPlaceholder } from '../../../media/send/picks';
import type { PreparedMedia } from '../../../media/types';
import { appState } from '../../../platform/appState';
import { systemClock } from '../../../platform/clock';
import { announce } from '../../../platform/screen/announce';
import type { RetentionPick } from '../../../vocabulary/files/retention';
import { describedBy, keepsFieldFocus } from '../../browserProps';
import { SpokenHint } from '../../controls/SpokenHint';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import type { RetentionChoice } from './attachRules';
import { RetentionPicker } from './RetentionPicker';
import { TrayItems } from './TrayItems';
import { droppedText, preparingText } from './trayTexts';

interface MediaTrayProps {
  readonly items: readonly PreparedMedia[];
  readonly onRemove: (index: number) => void;
  /** Attachments are being prepared or uploaded, and can't be removed meanwhile. */
  readonly busy: boolean;
  readonly preparing: boolean;
  /** Null until the person has picked something. */
  readonly preparingItems: readonly PickPlaceholder[] | null;
  readonly dropped: number;
  readonly onDismissDropped: () => void;
  readonly uploadError: string | null;
  readonly onDismissUploadError: () => void;
  readonly notice: string | null;
  readonly onDismissNotice: () => void;
  readonly retention: RetentionChoice | null;
  readonly onRetention: (pick: RetentionPick) => void;
}

const NOTHING: readonly PickPlaceholder[] = [];

/** The attachments of the next message, and notices about those that could not be added or sent. */
export function MediaTray(props: MediaTrayProps) {
  const { items, preparing, preparingItems, dropped, uploadError, notice, retention } = props;
  const isPicking = preparing && preparingItems === null;
  const isBack = useBackFromPicker(isPicking);
  const showsPreparing = preparing && (!isPicking || isBack);
  const placeholders = (showsPreparing && preparingItems) || NOTHING;
  const status = showsPreparing ? preparingText(placeholders) : null;
  useEffect(() => {
    if (status) announce(status);
  }, [status]);

  const isEmpty = items.length === 0 && dropped === 0 && !uploadError && !notice && !showsPreparing;
  if (isEmpty) return null;
  return (
    <ScrollView
      testID="media-tray"
      keyboardShouldPersistTaps="handled"
      style={styles.tray}
      contentContainerStyle={styles.content}
      {...keepsFieldFocus}
    >
      {notice && <TrayNotice text={notice} onDismiss={props.onDismissNotice} />}
      {uploadError && <TrayNotice text={uploadError} onDismiss={props.onDismissUploadError} />}
      {retention && items.length > 0 && <RetentionPicker {...retention} onChange={props.onRetention} />}
      {dropped > 0 && <TrayNotice text={droppedText(dropped)} onDismiss={props.onDismissDropped} />}
      {(items.length > 0 || placeholders.length > 0) && (
        <TrayItems items={items} placeholders={placeholders} busy={props.busy} onRemove={props.onRemove} />
      )}
      {showsPreparing && placeholders.length === 0 && (
        <View style={styles.preparing}>
          <ActivityIndicator size="small" color={colors.textDim} />
          <Text style={styles.preparingText}>{status}</Text>
        </View>
      )}
    </ScrollView>
  );
}

const BACK_FOR_MS = 250;

/**
 * Whether the app is back from the system's picker. Until then it is covered; afterwards, the picked files may still
 * take a while to arrive.
 */
function useBackFromPicker(isPicking: boolean): boolean {
  const [isBack, setBack] = useState(false);
  useEffect(() => {
    if (!isPicking) return;
    let cancel = () => {};
    const leave = appState.onChange((phase) => {
      cancel();
      if (phase === 'active') cancel = systemClock.setTimer(BACK_FOR_MS, () => setBack(true));
    });
    return () => {
      leave();
      cancel();
      setBack(false);
    };
  }, [isPicking]);
  return isBack;
}

const DISMISSES = 'Dismisses this';
const DISMISS_HINT = 'tray-notice-hint';

const TrayNotice = ({ text, onDismiss }: { readonly text: string; readonly onDismiss: () => void }) => (
  <Pressable
    role="button"
    accessibilityHint={DISMISSES}
    {...describedBy(DISMISS_HINT)}
    onPress={onDismiss}
    style={({ pressed }) => [styles.notice, pressed && styles.pressed]}
  >
    <Text aria-live="polite" style={styles.noticeText}>
      {text}
    </Text>
    <Icon name="close" size={14} color={colors.textFaint} />
    <SpokenHint id={DISMISS_HINT} text={DISMISSES} />
  </Pressable>
);

const styles = createStyles({
  // May shrink, since an open keyboard leaves little room.
  tray: {
    flexGrow: 0,
    flexShrink: 1,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: colors.border,
  },
  content: { gap: space.sm, paddingVertical: space.sm },
  notice: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    minHeight: 32,
    paddingHorizontal: space.md,
  },
  noticeText: { flex: 1, color: colors.warning, fontSize: typeScale.meta, lineHeight: 16 },
  pressed: { opacity: 0.6 },
  preparing: { flexDirection: 'row', alignItems: 'center', gap: space.sm, paddingHorizontal: space.md },
  preparingText: { color: colors.textDim, fontSize: typeScale.meta },
});
