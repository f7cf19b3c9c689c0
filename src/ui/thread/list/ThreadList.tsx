import { memo, type ReactNode, useRef } from 'react';
import { View } from 'react-native';
import { patch } from '../../../state/store';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { useUpload } from '../attach/useUpload';
import type { Conversation } from '../conversation';
import { LIST_PAD_H } from '../row/measures';
import { RowButton } from '../row/RowButton';
import { StillLine } from '../StillLine';
import { useConversation, useThread } from '../threadContext';
import { BottomList, type BottomListHandle } from './BottomList';
import { useRowDrawing } from './drawRow';
import { NoRows } from './NoRows';
import { type ThreadRow, threadRowKey } from './threadRow';
import { useSpokenNews } from './useSpokenNews';
import { useThreadJump } from './useThreadJump';
import { useThreadLifecycle } from './useThreadLifecycle';
import { useTimeline } from './useTimeline';

/** The messages of a thread, or the reason why there are none. */
export const ThreadList = memo(function ThreadList() {
  const { conversation, state } = useThread();
  const list = useRef<BottomListHandle>(null);
  const { load, retry } = useThreadLifecycle(conversation, list);
  useSpokenNews(conversation);
  const rows = useTimeline();
  const { isJumping, failure, returnToPresent } = useThreadJump(rows, list);
  const drawRow = useRowDrawing(rows);
  const receipt = useConversation(({ people }) => people.receipt);
  const isUploading = useUpload() !== null;
  const hasPlace = mayHaveReceipt(conversation, rows[0]);
  const newestId = useConversation(({ history }) => history.messages.at(-1)?.id);
  const canReturn = useConversation(
    ({ history }) => history.hasMoreNewer && Boolean(history.returnToPresent),
  );
  return (
    <>
      <NoRows rows={rows} load={load} onRetry={retry} />
      {rows.length > 0 && (
        <BottomList
          ref={list}
          rows={rows}
          keyOf={threadRowKey}
          padding={space.md}
          watched={isJumping ? undefined : newestId}
          onWatched={(key, inView) => patch(state, { newestInView: inView ? key : null })}
          // The receipt is about the newest message, which another one is about to replace during an upload.
          footer={(receipt !== undefined || hasPlace) && <Receipt text={(!isUploading && receipt) || ''} />}
          onNearStart={() => {
            if (conversation.history.hasMore) conversation.history.loadOlder();
          }}
        >
          {drawRow}
        </BottomList>
      )}
      {failure !== null && <Note text={failure} />}
      {canReturn && (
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
});

/** Below an own message, the receipt has its place from the start. */
const mayHaveReceipt = ({ selfUserId, people }: Conversation, newest: ThreadRow | undefined): boolean =>
  !people.senderAuthor &&
  (newest?.kind === 'msg' || (newest?.kind === 'pending' && newest.item.status !== 'failed')) &&
  newest.item.fromUserId === selfUserId;

const Receipt = ({ text }: { text: string }) => (
  // The line takes the width of the list, so that its text can stand at the end.
  <View>
    <StillLine aria-live="polite" testID="thread-receipt" style={styles.receipt}>
      {text}
    </StillLine>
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

const styles = createStyles({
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
