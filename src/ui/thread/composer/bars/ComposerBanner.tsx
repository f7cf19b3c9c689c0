import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { ReplyTarget } from '../../../../vocabulary/chat/messages';
import { marksBot } from '../../../../vocabulary/people/names';
import { keepsFieldFocus } from '../../../browserProps';
import { HitArea } from '../../../controls/HitArea';
import { createStyles } from '../../../createStyles';
import { Icon, type IconName } from '../../../Icon';
import { Text, WrittenText } from '../../../Text';
import { colors, iconSize, space, typeScale } from '../../../theme';
import { BotChip } from '../../row/BotChip';
import { snippetOf } from '../../row/snippet';
import type { AuthorOf } from '../../threadAuthors';
import { useMessageNow } from '../../threadContext';
import { type EditState, LOAD_FAILED } from '../editRules';

interface ComposerBannerProps {
  readonly icon: IconName;
  readonly label: string;
  readonly badge?: ReactNode;
  readonly snippet: string;
  /** Label of the close button, for screen readers. */
  readonly closeLabel: string;
  readonly onClose: () => void;
}

/** Says above the composer what its text is for. */
function ComposerBanner({ icon, label, badge, snippet, closeLabel, onClose }: ComposerBannerProps) {
  return (
    <View style={styles.banner}>
      <Icon name={icon} size={iconSize.sm} color={colors.textFaint} />
      <View style={styles.texts}>
        <View style={styles.head}>
          <Text numberOfLines={1} style={styles.label}>
            {label}
          </Text>
          {badge}
        </View>
        <WrittenText numberOfLines={1} style={styles.snippet}>
          {snippet}
        </WrittenText>
      </View>
      <Pressable
        role="button"
        aria-label={closeLabel}
        testID="composer-banner-cancel"
        onPress={onClose}
        {...keepsFieldFocus}
      >
        <HitArea x={12} y={12} />
        <Icon name="close" size={iconSize.sm} color={colors.textFaint} />
      </Pressable>
    </View>
  );
}

interface ReplyBannerProps {
  readonly target: ReplyTarget;
  readonly resolveAuthor: AuthorOf;
  readonly onClose: () => void;
}

export function ReplyBanner({ target, resolveAuthor, onClose }: ReplyBannerProps) {
  const author = resolveAuthor(target.fromUserId, target.fromKind);
  // The message may be edited while its reply is being written.
  const { body } = useMessageNow(target);
  return (
    <ComposerBanner
      icon="reply"
      label={`Replying to ${author?.name ?? 'message'}`}
      badge={author && marksBot(author) && <BotChip />}
      snippet={snippetOf(body)}
      closeLabel="Cancel reply"
      onClose={onClose}
    />
  );
}

function editSnippet({ gone, loading, failed, notice }: EditState): string {
  if (gone) return 'Copy your text — it can’t be saved';
  if (loading) return 'Loading the full message…';
  return failed ? LOAD_FAILED : (notice ?? 'Send to save your changes');
}

export const EditBanner = ({ edit, onClose }: { readonly edit: EditState; readonly onClose: () => void }) => (
  <ComposerBanner
    icon="pencil"
    label={edit.gone ? 'Message was deleted' : 'Editing message'}
    snippet={editSnippet(edit)}
    closeLabel="Cancel edit"
    onClose={onClose}
  />
);

const styles = createStyles({
  banner: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: colors.border,
  },
  texts: { flex: 1, minWidth: 0 },
  head: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  label: { flexShrink: 1, color: colors.text, fontSize: typeScale.body, fontWeight: '700' },
  snippet: { color: colors.textDim, fontSize: typeScale.body },
});
