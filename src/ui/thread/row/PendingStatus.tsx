import { StyleSheet, View } from 'react-native';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import type { PendingThreadRow } from '../list/unsentRows';
import { useThread } from '../threadContext';
import { RowButton } from './RowButton';
import { snippetOf } from './snippet';

/** Says under an unsent message how it is going, and what can be done about it. */
export function PendingStatus({ send }: { readonly send: PendingThreadRow }) {
  const { conversation } = useThread();
  const { nonce, status, label, retryable } = send;
  const failed = status === 'failed';
  const snippet = snippetOf(send.body);
  return (
    <View style={styles.lines}>
      <Text aria-live="polite" style={[styles.label, failed && styles.failed]}>
        {label}
      </Text>
      {failed && (
        <View style={styles.line}>
          {retryable && (
            <RowButton
              label="Try again"
              spoken={`Try sending ${snippet} again`}
              onPress={() => conversation.unsent.retry(nonce)}
            />
          )}
          <RowButton
            label="Discard"
            spoken={`Discard ${snippet}`}
            onPress={() => conversation.unsent.discard(nonce)}
          />
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  lines: { alignItems: 'flex-end', gap: space.xs, paddingTop: 3 },
  line: { flexDirection: 'row', alignItems: 'center', gap: space.lg },
  label: { color: colors.textFaint, fontSize: typeScale.meta, textAlign: 'right' },
  failed: { color: colors.dangerText },
});
