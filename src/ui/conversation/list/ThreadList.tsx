/*
 * Draws a thread: useThreadRows turns the screen's data into rows, BottomList lays them out, and
 * ListState stands in or above when the server gave none. useRowDrawing supplies the function that
 * draws a row, and drawRow picks the widget by the row's kind. What rows share travels in memoized
 * objects, and ListRow is memoized too, so a change should reach only the rows whose props it
 * alters. The list's ref is shared with useThreadJump and goes to BottomList.
 */
import { memo, type ReactNode, useCallback, useMemo, useRef } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, View } from 'react-native';
import { newestCallEventId } from '../../../vocabulary/callRows';
import { CallLogRow } from '../../message/CallLogRow';
import { FileBubble } from '../../message/FileBubble';
import { DayDivider, SeenByStack } from '../../message/rowWidgets';
import { LIST_PAD_H, type ThreadRow } from '../../message/threadRows';
import { useInvite } from '../../stores/inviteContext';
import { Text } from '../../Text';
import { colors, radius, space, touch, typeScale } from '../../theme';
import { mediaSlots } from '../mediaSlots';
import { MessageRow } from '../row/MessageRow';
import { offersActions, type RowSurroundings, SENDER_AVATAR_SIZE } from '../row/messageRowRules';
import { RowButton } from '../row/RowButton';
import { useThread } from '../threadContext';
import type { SeenByMember, ThreadScreenProps } from '../threadTypes';
import { BottomList, type BottomListHandle } from './BottomList';
import { serverRowCount, threadBody } from './threadBody';
import { threadRowKey } from './threadListRows';
import { useThreadJump } from './useThreadJump';
import { useThreadRows } from './useThreadRows';

/**
 * One shared set rather than a new one as the default: a fresh set at each render would rebuild
 * the surroundings and draw the message rows again.
 */
const NOBODY: ReadonlySet<string> = new Set();

/** The messages of a thread, or what stands in their place while there are none. */
export function ThreadList({ screen }: { screen: ThreadScreenProps }) {
  const { composerKey } = useThread();
  const list = useRef<BottomListHandle>(null);
  // Used twice: it goes into the rows, and its preview hides the receipt below.
  const upload = mediaSlots.useMediaSend(composerKey);
  const rows = useThreadRows(screen, upload, composerKey);
  const { unreachable, returnToPresent } = useThreadJump(screen, rows, list);
  const drawRow = useRowDrawing(screen);

  const { hasMore, onLoadOlder, hasMoreNewer, onReturnToPresent, receipt } = screen;
  // Only rows from the server count here, so a thread holding nothing but a pending message can
  // still be loading, empty or failed. A screen that names no load state counts as ready.
  const body = useMemo(() => threadBody(serverRowCount(rows), screen.load ?? 'ready'), [rows, screen.load]);
  // Only an undefined receipt means there is none. It also gives way while the upload has a
  // preview.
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
            // Reaching the start asks for more only while older messages remain.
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
  /**
   * The verdict that picks between nothing, a spinner, the empty text and the failure text.
   */
  readonly body: ReturnType<typeof threadBody>;
  readonly screen: ThreadScreenProps;
  /** Rows stand below, though none of them came from the server. */
  readonly isStrip: boolean;
}

function ListState({ body, screen, isStrip }: ListStateProps) {
  // Nothing is drawn over server rows, nor the empty text over a strip of local ones: with one
  // pending message in an empty thread, only that message shows. Loading and failure still appear
  // above a strip, but without `whole`, which would claim the list's space.
  if (body === 'rows' || (body === 'empty' && isStrip)) return null;
  return (
    <View style={[styles.state, !isStrip && styles.whole]}>
      {body === 'loading' && <ActivityIndicator color={colors.textFaint} />}
      {body === 'empty' && <Text style={styles.stateText}>{screen.emptyText}</Text>}
      {body === 'failed' && (
        <>
          <Text style={styles.stateText}>Couldn't load these messages.</Text>
          {screen.onRetry && (
            <Pressable
              role="button"
              aria-label="Try loading these messages again"
              testID="thread-load-retry"
              onPress={screen.onRetry}
              style={({ pressed }) => [styles.retry, pressed && styles.pressed]}
            >
              <Text style={styles.retryText}>Try again</Text>
            </Pressable>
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

/**
 * The text may shrink and is cut to one line, so a button passed as children keeps its room beside
 * it.
 */
const Note = ({ text, children }: { text: string; children?: ReactNode }) => (
  <View style={styles.note}>
    <Text numberOfLines={1} style={styles.noteText}>
      {text}
    </Text>
    {children}
  </View>
);

/** The message above the readers; none where nobody has read or the screen says so. */
function seenByAnchor({ seenBy = [], seenByAt, messages }: ThreadScreenProps): string | undefined {
  // seenByAt has three cases: null hides the readers, an id puts them under that message, and
  // undefined puts them under the last entry of `messages`. With no messages the result is
  // undefined, and no row shows them.
  if (seenBy.length === 0 || seenByAt === null) return undefined;
  return seenByAt ?? messages.at(-1)?.id;
}

/**
 * Kept apart from RowSurroundings because only call rows receive it; a new call event then leaves
 * the props of message rows alone.
 */
type CallSurroundings = Pick<
  ThreadScreenProps,
  'selfUserId' | 'onCallBack' | 'callBackDisabled' | 'onAskCallBack'
> & { readonly newestId: string | null };

/**
 * The returned function stays the same until something that a row shows changes. Anything new that
 * it reads must join its dependencies, or rows will be drawn from old values.
 */
function useRowDrawing(screen: ThreadScreenProps): (row: ThreadRow) => React.ReactElement {
  const around = useSurroundings(screen);
  const { seenBy, fileActions, callEvents, selfUserId, onCallBack, callBackDisabled, onAskCallBack } = screen;
  const anchor = seenByAnchor(screen);
  const calls = useMemo<CallSurroundings>(
    () => ({
      selfUserId,
      onCallBack,
      callBackDisabled,
      onAskCallBack,
      newestId: newestCallEventId(callEvents ?? []),
    }),
    [selfUserId, onCallBack, callBackDisabled, onAskCallBack, callEvents],
  );
  return useCallback(
    (row) => {
      // The anchor is a message id, so this comparison relies on threadRowKey giving a 'msg' row
      // its plain id. The other props are undefined for rows that don't use them, which spares
      // those rows when they change.
      const key = threadRowKey(row);
      return (
        <ListRow
          key={key}
          row={row}
          around={around}
          seenBy={row.kind === 'msg' && key === anchor ? seenBy : undefined}
          calls={row.kind === 'call' ? calls : undefined}
          fileActions={row.kind === 'file' ? fileActions : undefined}
        />
      );
    },
    [around, anchor, seenBy, calls, fileActions],
  );
}

/** Handlers are looked up when they are called, so that new ones draw no row again. */
function useSurroundings(screen: ThreadScreenProps): RowSurroundings {
  // senderAuthor, resolveAuthor and onOpenProfile go to the rows as they are, so a new function
  // for one of them does rebuild the object. The screen should keep them stable.
  const { selfUserId, conversationRef, senderAuthor, resolveAuthor, blockedIds = NOBODY } = screen;
  const { onOpenProfile, canPost = true, canReact = true } = screen;
  const inviteBase = useInvite()?.inviteBase ?? '';
  const isSecret = screen.secret !== undefined;
  // For these handlers only their presence is passed on. Swapping one function for another leaves
  // the flag true, and the memo below holds.
  const showsReactions = screen.onReact !== undefined;
  const hasActions = offersActions(screen);
  const canRetry = screen.onRetryPending !== undefined;
  const canDiscard = screen.onDiscardPending !== undefined;
  const canDismiss = screen.onDismissPrivate !== undefined;
  // A field added here must also stand in the list of dependencies, or the rows keep its old
  // value.
  return useMemo(
    () => ({
      selfUserId,
      conversationRef,
      senderAuthor,
      resolveAuthor,
      blockedIds,
      onOpenProfile,
      inviteBase,
      isSecret,
      canPost,
      canReact,
      showsReactions,
      offersActions: hasActions,
      canRetry,
      canDiscard,
      canDismiss,
    }),
    [
      selfUserId,
      conversationRef,
      senderAuthor,
      resolveAuthor,
      blockedIds,
      onOpenProfile,
      inviteBase,
      isSecret,
      canPost,
      canReact,
      showsReactions,
      hasActions,
      canRetry,
      canDiscard,
      canDismiss,
    ],
  );
}

interface ListRowProps {
  readonly row: ThreadRow;
  readonly around: RowSurroundings;
  /** Who has read up to this message. */
  readonly seenBy?: readonly SeenByMember[];
  readonly calls?: CallSurroundings;
  readonly fileActions?: ThreadScreenProps['fileActions'];
}

/**
 * Compares props by identity, so it saves work only while an unchanged row stays the same object
 * and useRowDrawing hands over stable values.
 */
const ListRow = memo(function ListRow(props: ListRowProps) {
  return <View style={styles.row}>{drawRow(props)}</View>;
});

function drawRow({ row, around, seenBy, calls, fileActions }: ListRowProps): ReactNode {
  switch (row.kind) {
    case 'day':
      return <DayDivider label={row.label} />;
    case 'file': {
      if (!fileActions) return null;
      // The set of running transfers is taken out of the spread; the bubble learns only whether
      // its own transfer is in it.
      const { running, ...actions } = fileActions;
      return <FileBubble {...actions} transfer={row.item} isRunning={running.has(row.item.transferId)} />;
    }
    case 'call': {
      if (!calls) return null;
      // newestId is held back from the spread and used to choose: only the newest call gets
      // onAskCallBack, while older ones keep the rest of the call props.
      const { newestId, onAskCallBack, ...rest } = calls;
      const ask = row.item.id === newestId ? onAskCallBack : undefined;
      return <CallLogRow {...rest} event={row.item} gapAbove={row.gapAbove} onAskCallBack={ask} />;
    }
    // Takes the remaining kinds: sent, pending and private messages. Only a sent one can carry
    // seenBy, since useRowDrawing leaves it out for the others.
    default: {
      const mine = row.item.fromUserId === around.selfUserId;
      return (
        <>
          <MessageRow row={row} around={around} />
          {seenBy && (
            <SeenByStack
              members={seenBy}
              style={[styles.seenBy, mine ? styles.seenByMine : styles.seenByTheirs]}
            />
          )}
        </>
      );
    }
  }
}

/**
 * The left margin of seenByTheirs equals the gutter in MessageRow, picture width plus space.sm, so
 * that the readers line up with the bubble; change both together.
 */
const styles = StyleSheet.create({
  row: { paddingHorizontal: LIST_PAD_H, paddingBottom: 3 },
  state: { alignItems: 'center', justifyContent: 'center', gap: space.md, padding: space.lg },
  whole: { flex: 1 },
  stateText: { color: colors.textDim, fontSize: typeScale.bodyLg, textAlign: 'center' },
  retry: {
    minHeight: touch.min,
    justifyContent: 'center',
    paddingHorizontal: space.xl,
    borderRadius: radius.pill,
    backgroundColor: colors.bgElevated,
  },
  retryText: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  pressed: { opacity: 0.7 },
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
  seenBy: { marginTop: space.sm },
  seenByMine: { alignSelf: 'flex-end' },
  seenByTheirs: { alignSelf: 'flex-start', marginLeft: SENDER_AVATAR_SIZE + space.sm },
});
