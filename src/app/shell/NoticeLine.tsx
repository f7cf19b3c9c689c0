import { StyleSheet, View } from 'react-native';
import { useStore } from '../../state/hooks/useStore';
import type { NoticeBoard, NoticeState } from '../../state/stores/transientNotice';
import { Text } from '../../ui/Text';
import { colors, radius, space, typeScale } from '../../ui/theme';

/** The newer of two notices, as long as it shows. */
export const noticeToShow = (shell: NoticeState, root: NoticeState): string | null =>
  shell.raisedAt >= root.raisedAt ? (shell.notice ?? root.notice) : (root.notice ?? shell.notice);

interface NoticeLineProps {
  readonly shell: Pick<NoticeBoard, 'get' | 'subscribe'>;
  readonly root: Pick<NoticeBoard, 'get' | 'subscribe'>;
  readonly top: number;
}

/** What has just happened, in a few words over the top of the screen. */
export function NoticeLine({ shell, root, top }: NoticeLineProps) {
  const notice = noticeToShow(useStore(shell), useStore(root));
  return (
    // Always there, since a live region that appears together with its text goes unread.
    <View aria-live="polite" style={[styles.line, { top: top + space.sm }]}>
      {notice !== null && (
        <View style={styles.pill}>
          <Text style={styles.text}>{notice}</Text>
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  line: { position: 'absolute', left: 12, right: 12, alignItems: 'center', pointerEvents: 'none' },
  pill: {
    maxWidth: 480,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
    borderRadius: radius.md,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: colors.bgElevated,
  },
  text: { color: colors.warning, fontSize: typeScale.body, fontWeight: '600', textAlign: 'center' },
});
