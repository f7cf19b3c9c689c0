// Chooses the component for each kind of row in a thread.
import { memo, type ReactNode, useCallback, useMemo } from 'react';
import { View } from 'react-native';
import { useMidnightRefresh } from '../../../state/hooks/useMidnightRefresh';
import { useSameRecord } from '../../../state/hooks/useSameRecord';
import { newestCallEventId } from '../../../vocabulary/callRows';
import { useInvite } from '../../community/inviteContext';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import type { CallLog, FileActions } from '../conversation';
import { FileBubble } from '../media/FileBubble';
import { CallLogRow } from '../row/CallLogRow';
import { MessageRow } from '../row/MessageRow';
import { LIST_PAD_H, SENDER_AVATAR_SIZE } from '../row/measures';
import { offersActions, type RowSurroundings } from '../row/messageRowRules';
import { SeenByStack } from '../row/SeenByStack';
import type { SeenByMember } from '../threadAuthors';
import { useConversation, useConversationFields, useThread } from '../threadContext';
import { DayDivider } from './DayDivider';
import { type ThreadRow, threadRowKey } from './threadRow';
import { useSeenMarks } from './useSeenMarks';

/** Returns the function that draws a row. It stays the same function while no row would look different. */
export function useRowDrawing(rows: readonly ThreadRow[]): (row: ThreadRow) => React.ReactElement {
  const around = useSurroundings();
  const calls = useCallSurroundings();
  const fileActions = useFileActions();
  const running = useConversation(({ files }) => files?.running);
  const { seenBy, seenByAt } = useSeenMarks(rows);
  return useCallback(
    (row) => {
      const key = threadRowKey(row);
      return (
        <ListRow
          key={key}
          row={row}
          around={around}
          seenBy={key === seenByAt ? seenBy : undefined}
          calls={row.kind === 'call' ? calls : undefined}
          fileActions={row.kind === 'file' ? fileActions : undefined}
          isRunning={row.kind === 'file' && running?.has(row.item.transferId)}
        />
      );
    },
    [around, seenBy, seenByAt, calls, fileActions, running],
  );
}

function useSurroundings(): RowSurroundings {
  const inviteBase = useInvite()?.inviteBase ?? '';
  const today = useMidnightRefresh();
  const read = useConversationFields(({ selfUserId, isSecret = false, people, writing, actions }) => ({
    selfUserId,
    isSecret,
    senderAuthor: people.senderAuthor,
    resolveAuthor: people.resolveAuthor,
    blockedIds: people.blockedIds,
    openProfile: people.openProfile,
    canPost: writing.canPost,
    canReact: actions.react !== undefined,
    offersActions: offersActions(actions),
  }));
  return useSameRecord({ ...read, inviteBase, today });
}

interface CallSurroundings extends Omit<CallLog, 'events'> {
  readonly selfUserId: string;
  readonly newestId: string | null;
}

function useCallSurroundings(): CallSurroundings {
  const { events, ...rest } = useConversationFields(({ selfUserId, calls }) => ({
    selfUserId,
    events: calls?.events,
    callBack: calls?.callBack,
    isBusy: calls?.isBusy ?? false,
    askCallBack: calls?.askCallBack,
  }));
  return useSameRecord({ ...rest, newestId: useMemo(() => newestCallEventId(events ?? []), [events]) });
}

/** Each function finds its action when it is called. So a transfer that makes progress draws no other row again. */
function useFileActions(): FileActions {
  const { conversation } = useThread();
  return useMemo(
    () => ({
      onSave: (transferId) => conversation.files?.onSave(transferId),
      onDecline: (transferId) => conversation.files?.onDecline(transferId),
      onCancel: (transferId) => conversation.files?.onCancel(transferId),
      onOpen: (transferId) => conversation.files?.onOpen(transferId),
      onSaveToDevice: (transferId) => conversation.files?.onSaveToDevice(transferId),
    }),
    [conversation],
  );
}

interface ListRowProps {
  readonly row: ThreadRow;
  readonly around: RowSurroundings;
  /** Who has read up to this message. */
  readonly seenBy?: readonly SeenByMember[];
  readonly calls?: CallSurroundings;
  readonly fileActions?: FileActions;
  /** This device is sending or receiving the file of the row. */
  readonly isRunning?: boolean;
}

const ListRow = memo(function ListRow(props: ListRowProps) {
  return <View style={styles.row}>{drawRow(props)}</View>;
});

function drawRow({ row, around, seenBy, calls, fileActions, isRunning = false }: ListRowProps): ReactNode {
  switch (row.kind) {
    case 'day':
      return <DayDivider label={row.label} />;
    case 'file':
      return fileActions && <FileBubble {...fileActions} transfer={row.item} isRunning={isRunning} />;
    case 'call': {
      if (!calls) return null;
      const { selfUserId, newestId, callBack, isBusy, askCallBack } = calls;
      return (
        <CallLogRow
          event={row.item}
          selfUserId={selfUserId}
          gapAbove={row.gapAbove}
          onCallBack={callBack}
          callBackDisabled={isBusy}
          onAskCallBack={row.item.id === newestId ? askCallBack : undefined}
        />
      );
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

const styles = createStyles({
  row: { paddingHorizontal: LIST_PAD_H, paddingBottom: 3 },
  seenBy: { marginTop: space.sm },
  seenByMine: { alignSelf: 'flex-end' },
  seenByTheirs: { alignSelf: 'flex-start', marginLeft: SENDER_AVATAR_SIZE + space.sm },
});
