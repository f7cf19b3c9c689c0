import { useEffect, useMemo, useState } from 'react';
import { ActivityIndicator, FlatList, Pressable, StyleSheet, View } from 'react-native';
import { clipboard } from '../../../platform/input/clipboard';
import type { Mention } from '../../../vocabulary/chat/messages';
import { column } from '../../column';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { ScreenWindow } from '../../overlays/ScreenWindow';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, space, touch, typeScale } from '../../theme';
import { bodyCopyText } from '../body/copyText';
import {
  groupDigits,
  LONG_FAILED_LABEL,
  LONG_LOADING_LABEL,
  type LongChunk,
  longChunks,
} from '../body/longMessage';
import { MessageMarkdown } from '../body/MessageMarkdown';
import type { CopyNoticeOptions } from './messageCopy';

export interface LongReaderTarget {
  readonly id: string;
  readonly editedAt?: number | undefined;
  readonly mentions: readonly Mention[];
  readonly authorName: string;
  /** The whole text, when it is on this device already. */
  readonly localFull?: string | undefined;
}

export type FetchFullText = (id: string, editedAt: number | undefined) => Promise<string | null>;

interface Fetched {
  readonly id: string;
  readonly text: string;
}

function useFullText({ id, editedAt, localFull }: LongReaderTarget, fetchFull: FetchFullText) {
  const [fetched, setFetched] = useState<Fetched | null>(null);
  const [failed, setFailed] = useState(false);
  const [retries, setRetries] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another function for the same text asks for nothing new, each retry does
  useEffect(() => {
    if (localFull !== undefined) return;
    let wanted = true;
    setFailed(false);
    fetchFull(id, editedAt)
      .catch(() => null)
      .then((text) => {
        if (!wanted) return;
        if (text === null) setFailed(true);
        else setFetched({ id, text });
      });
    return () => {
      wanted = false;
    };
  }, [id, editedAt, localFull, retries]);
  const text = localFull ?? (fetched?.id === id ? fetched.text : null);
  return { text, failed, retry: () => setRetries((n) => n + 1) };
}

interface LongMessageSheetProps {
  target: LongReaderTarget;
  /** Resolves to null if the text can't be loaded. */
  fetchFull: FetchFullText;
  selfId: string;
  onClose: () => void;
  onCopied: (notice: string, options?: CopyNoticeOptions) => void;
}

/** Shows a long message whole, over the full screen. */
export function LongMessageSheet({ target, fetchFull, selfId, onClose, onCopied }: LongMessageSheetProps) {
  const { authorName, mentions } = target;
  const { text, failed, retry } = useFullText(target, fetchFull);
  const chunks = useMemo(() => (text === null ? [] : longChunks(text)), [text]);
  const { bottom } = useSafeInsets();
  const copy = (whole: string) =>
    clipboard.setText(bodyCopyText(whole, { mentions }).plain).then(
      () => onCopied('Copied'),
      () => onCopied("Couldn't copy", { important: true }),
    );
  return (
    <ScreenWindow onClose={onClose} label={authorName} testID="long-reader">
      <View style={styles.header}>
        <View style={styles.titles}>
          <Text numberOfLines={1} style={styles.title}>
            {authorName}
          </Text>
          {text !== null && <Text style={styles.length}>{`${groupDigits(text.length)} characters`}</Text>}
        </View>
        {text !== null && (
          <IconButton
            name="copy"
            variant="plain"
            accessibilityLabel="Copy the whole message"
            onPress={() => copy(text)}
          />
        )}
        <IconButton
          name="close"
          variant="plain"
          accessibilityLabel="Close the message"
          testID="long-reader-close"
          onPress={onClose}
        />
      </View>
      {text === null ? (
        <View aria-live="polite" style={styles.waiting}>
          {failed ? (
            <Pressable role="button" onPress={retry} style={styles.retry}>
              <Text style={styles.retryText}>{LONG_FAILED_LABEL}</Text>
            </Pressable>
          ) : (
            <>
              <ActivityIndicator color={colors.accentText} />
              <Text style={styles.loading}>{LONG_LOADING_LABEL}</Text>
            </>
          )}
        </View>
      ) : (
        <FlatList
          testID="long-reader-list"
          data={chunks}
          keyExtractor={(_, i) => String(i)}
          initialNumToRender={6}
          windowSize={7}
          style={[column.scroller, styles.list]}
          contentContainerStyle={[column.content, styles.content, { paddingBottom: bottom + space.lg }]}
          renderItem={({ item, index }: { item: LongChunk; index: number }) => (
            <View style={index > 0 && !item.tight && styles.apart}>
              <MessageMarkdown body={item.text} mentions={mentions} selfId={selfId} unclipped />
            </View>
          )}
        />
      )}
    </ScreenWindow>
  );
}

const styles = createStyles({
  header: {
    minHeight: touch.min,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.md,
    paddingVertical: space.xs,
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
  },
  titles: { flex: 1, minWidth: 0 },
  title: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700' },
  length: { color: colors.textFaint, fontSize: typeScale.meta },
  waiting: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: space.sm },
  loading: { color: colors.textDim, fontSize: typeScale.body },
  retry: { minHeight: touch.min, justifyContent: 'center', paddingHorizontal: space.lg },
  retryText: { color: colors.accentText, fontSize: typeScale.title },
  list: { flex: 1 },
  content: { padding: space.lg },
  apart: { marginTop: space.md },
});
