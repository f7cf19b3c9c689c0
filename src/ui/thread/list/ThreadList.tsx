import { type ReactNode, useMemo, useRef } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { ActionButton } from '../../controls/ActionButton';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { mediaSlots } from '../media/mediaSlots';
import { RowButton } from '../row/RowButton';
import { useThread } from '../threadContext';
import type { ThreadScreenProps } from '../threadTypes';
import { BottomList, type BottomListHandle } from './BottomList';
import { useRowDrawing } from './drawRow';
import { serverRowCount, threadBody } from './historyState';
import { threadRowKey } from './listedRows';
import { LIST_PAD_H } from './timeline';
import { useThreadJump } from './useThreadJump';
import { useThreadRows } from './useThreadRows';

/** The messages of a thread, or what stands in their place while there are none. */
export function ThreadList({ screen }: { screen: ThreadScreenProps }) {
  const { composerKey } = useThread();
  const list = useRef<BottomListHandle>(null);
  const upload = mediaSlots.useMediaSend(composerKey);
  const rows = useThreadRows(screen, upload, composerKey);
  const { unreachable, returnToPresent } = useThreadJump(screen, rows, list);
  const drawRow = useRowDrawing(screen);

  const { hasMore, onLoadOlder, hasMoreNewer, onReturnToPresent, receipt } = screen;
  const body = useMemo(() => threadBody(serverRowCount(rows), screen.load ?? 'ready'), [rows, screen.load]);
  const showsReceipt = receipt !== undefined && !upload?.preview;
  return (
    <>
      <ListState body={body} screen={screen} isStrip={rows.length > 0} />
      {rows.length > 0 && (
        <BottomList
          ref={list}
          rows={rows}
          keyOf={threadRowKey}
          padding={space.md}
          footer={showsReceipt ? <Receipt text={receipt} /> : null}
          onNearStart={() => {
            if (hasMore) onLoadOlder();
          }}
        >
          {drawRow}
        </BottomList>
      )}
      {unreachable && <Note text="Couldn't reach that message" />}
      {hasMoreNewer && onReturnToPresent && (
        <Note text="Viewing older messages">
          <RowButton
            label="Jump to present"
            spoken="Jump to the newest messages"
            slop={{ x: 8, y: 14 }}
            onPress={returnToPresent}
          />
        </Note>
      )}
    </>
  );
}

interface ListStateProps {
  readonly body: ReturnType<typeof threadBody>;
  readonly screen: ThreadScreenProps;
  /** Rows stand below, though none of them came from the server. */
  readonly isStrip: boolean;
}

function ListState({ body, screen, isStrip }: ListStateProps) {
  if (body === 'rows' || (body === 'empty' && isStrip)) return null;
  return (
    <View style={[styles.state, !isStrip && styles.whole]}>
      {body === 'loading' && <ActivityIndicator color={colors.textFaint} />}
      {body === 'empty' && <Text style={styles.stateText}>{screen.emptyText}</Text>}
      {body === 'failed' && (
        <>
          <Text style={styles.stateText}>Couldn't load these messages.</Text>
          {screen.onRetry && (
            <ActionButton
              tone="plain"
              label="Try again"
              spoken="Try loading these messages again"
              testID="thread-load-retry"
              onPress={screen.onRetry}
            />
          )}
        </>
      )}
    </View>
  );
}

const Receipt = ({ text }: { text: string }) => (
  // The line takes the width of the list, so that its text can stand at the end.
  <View>
    <Text aria-live="polite" numberOfLines={1} testID="thread-receipt" style={styles.receipt}>
      {text}
    </Text>
  </View>
);

const Note = ({ text, children }: { text: string; children?: ReactNode }) => (
  <View style={styles.note}>
    <Text numberOfLines={1} style={styles.noteText}>
      {text}
    </Text>
    {children}
  </View>
);

const styles = StyleSheet.create({
  state: { alignItems: 'center', justifyContent: 'center', gap: space.md, padding: space.lg },
  whole: { flex: 1 },
  stateText: { color: colors.textDim, fontSize: typeScale.bodyLg, textAlign: 'center' },
  receipt: {
    paddingHorizontal: LIST_PAD_H,
    color: colors.textFaint,
    fontSize: typeScale.micro,
    textAlign: 'right',
  },
  note: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    alignSelf: 'center',
    gap: space.md,
    maxWidth: '92%',
    marginVertical: space.xs,
    paddingVertical: space.sm,
    paddingHorizontal: space.lg,
    borderRadius: radius.pill,
    backgroundColor: colors.bgElevated,
  },
  noteText: { flexShrink: 1, color: colors.textDim, fontSize: typeScale.meta },
});
