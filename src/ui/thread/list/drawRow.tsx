// How each kind of row of a thread is drawn.
import { memo, type ReactNode, useCallback, useMemo } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSameRecord } from '../../../state/hooks/useSameRecord';
import { newestCallEventId } from '../../../vocabulary/callRows';
import { useInvite } from '../../community/inviteContext';
import { space } from '../../theme';
import { FileBubble } from '../media/FileBubble';
import { CallLogRow } from '../row/CallLogRow';
import { MessageRow } from '../row/MessageRow';
import { offersActions, type RowSurroundings, SENDER_AVATAR_SIZE } from '../row/messageRowRules';
import { DayDivider, SeenByStack } from '../row/rowWidgets';
import type { SeenByMember, ThreadScreenProps } from '../threadTypes';
import { threadRowKey } from './listedRows';
import { LIST_PAD_H, type ThreadRow } from './timeline';

const NOBODY: ReadonlySet<string> = new Set();

/** The message above the readers; none where nobody has read or the screen says so. */
function seenByAnchor({ seenBy = [], seenByAt, messages }: ThreadScreenProps): string | undefined {
  if (seenBy.length === 0 || seenByAt === null) return undefined;
  return seenByAt ?? messages.at(-1)?.id;
}

type CallSurroundings = Pick<
  ThreadScreenProps,
  'selfUserId' | 'onCallBack' | 'callBackDisabled' | 'onAskCallBack'
> & { readonly newestId: string | null };

/** Draws a row; the same function again while no row would come out differently. */
export function useRowDrawing(screen: ThreadScreenProps): (row: ThreadRow) => React.ReactElement {
  const around = useSurroundings(screen);
  const { seenBy, fileActions, callEvents, selfUserId, onCallBack, callBackDisabled, onAskCallBack } = screen;
  const anchor = seenByAnchor(screen);
  const calls = useSameRecord<CallSurroundings>({
    selfUserId,
    onCallBack,
    callBackDisabled,
    onAskCallBack,
    newestId: useMemo(() => newestCallEventId(callEvents ?? []), [callEvents]),
  });
  return useCallback(
    (row) => {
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
  const { selfUserId, conversationRef, senderAuthor, resolveAuthor, blockedIds = NOBODY } = screen;
  const { onOpenProfile, canPost = true, canReact = true } = screen;
  return useSameRecord({
    selfUserId,
    conversationRef,
    senderAuthor,
    resolveAuthor,
    blockedIds,
    onOpenProfile,
    inviteBase: useInvite()?.inviteBase ?? '',
    isSecret: screen.secret !== undefined,
    canPost,
    canReact,
    showsReactions: screen.onReact !== undefined,
    offersActions: offersActions(screen),
    canRetry: screen.onRetryPending !== undefined,
    canDiscard: screen.onDiscardPending !== undefined,
    canDismiss: screen.onDismissPrivate !== undefined,
  });
}

interface ListRowProps {
  readonly row: ThreadRow;
  readonly around: RowSurroundings;
  /** Who has read up to this message. */
  readonly seenBy?: readonly SeenByMember[];
  readonly calls?: CallSurroundings;
  readonly fileActions?: ThreadScreenProps['fileActions'];
}

const ListRow = memo(function ListRow(props: ListRowProps) {
  return <View style={styles.row}>{drawRow(props)}</View>;
});

function drawRow({ row, around, seenBy, calls, fileActions }: ListRowProps): ReactNode {
  switch (row.kind) {
    case 'day':
      return <DayDivider label={row.label} />;
    case 'file': {
      if (!fileActions) return null;
      const { running, ...actions } = fileActions;
      return <FileBubble {...actions} transfer={row.item} isRunning={running.has(row.item.transferId)} />;
    }
    case 'call': {
      if (!calls) return null;
      const { newestId, onAskCallBack, ...rest } = calls;
      const ask = row.item.id === newestId ? onAskCallBack : undefined;
      return <CallLogRow {...rest} event={row.item} gapAbove={row.gapAbove} onAskCallBack={ask} />;
    }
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

const styles = StyleSheet.create({
  row: { paddingHorizontal: LIST_PAD_H, paddingBottom: 3 },
  seenBy: { marginTop: space.sm },
  seenByMine: { alignSelf: 'flex-end' },
  seenByTheirs: { alignSelf: 'flex-start', marginLeft: SENDER_AVATAR_SIZE + space.sm },
});
