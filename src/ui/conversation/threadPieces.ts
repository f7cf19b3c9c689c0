// The pieces of a thread that stand in files of their own and meet the rest through the thread's context.
import type { ComponentType } from 'react';
import type { CallEvent } from '../../vocabulary/callRows';
import { CallLogRow } from '../message/CallLogRow';
import { ActionsSheet } from './ActionsSheet';
import { Composer } from './Composer';
import { copyNotice } from './messageCopy';
import { SelectionBar } from './SelectionBar';
import type { ThreadPieceProps } from './threadContext';

export interface CallRowProps {
  readonly event: CallEvent;
  readonly selfUserId: string;
  readonly onCallBack?: () => void;
  readonly callBackDisabled?: boolean;
  readonly onAskCallBack?: () => void;
  readonly gapAbove: boolean;
}

export interface ThreadPieces {
  readonly CallLogRow?: ComponentType<CallRowProps>;
  readonly Composer?: ComponentType<ThreadPieceProps>;
  /** Lies over the header while messages are being picked. */
  readonly SelectionBar?: ComponentType<ThreadPieceProps>;
  /** The sheet of what can be done with the action target. */
  readonly ActionsSheet?: ComponentType<ThreadPieceProps>;
  /** Tells that something was copied, or that it failed, which is important. */
  readonly copyNotice: (text: string, important?: boolean) => void;
}

export const threadPieces: ThreadPieces = { CallLogRow, Composer, SelectionBar, ActionsSheet, copyNotice };
