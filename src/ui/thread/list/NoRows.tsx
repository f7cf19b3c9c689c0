import { ActivityIndicator, View } from 'react-native';
import type { HistoryLoad } from '../../../state/hooks/useAskAgain';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { useConversation } from '../threadContext';
import type { ThreadRow } from './threadRow';

interface NoRowsProps {
  readonly rows: readonly ThreadRow[];
  readonly load: HistoryLoad;
  readonly onRetry: () => void;
}

const LateSpinner = () => useOverdue(true) && <ActivityIndicator color={colors.textFaint} />;

/** Shown in place of the messages while there are none, and above rows that arrived before the history. */
export function NoRows({ rows, load, onRetry }: NoRowsProps) {
  const emptyText = useConversation((conversation) => conversation.emptyText);
  const canPost = useConversation(({ writing }) => writing.canPost);
  const isStrip = rows.length > 0;
  const hasMessages = rows.some(({ kind }) => kind === 'msg' || kind === 'file');
  if (load === 'ready' ? isStrip : load === 'loading' && hasMessages) return null;
  return (
    <View style={[styles.state, !isStrip && [styles.whole, !canPost && KEEPS_ROOM]]}>
      {load === 'loading' && <LateSpinner />}
      {load === 'ready' && <Text style={styles.text}>{emptyText}</Text>}
      {load === 'failed' && (
        <>
          <Text style={styles.text}>Couldn't load these messages.</Text>
          <ActionButton
            tone="plain"
            label="Try again"
            spoken="Try loading these messages again"
            testID="thread-load-retry"
            onPress={onRetry}
          />
        </>
      )}
    </View>
  );
}

/** What stands in place of the composer scrolls; the text would run over the header. */
const KEEPS_ROOM: object = { minHeight: 'min-content', paddingVertical: 0 };

const styles = createStyles({
  state: { alignItems: 'center', justifyContent: 'center', gap: space.md, padding: space.lg },
  whole: { flex: 1 },
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, textAlign: 'center' },
});
