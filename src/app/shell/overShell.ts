import { createContext, useContext } from 'react';
import type { Clock } from '../../platform/clock';
import { createStore, type Store } from '../../state/store';
import { createNoticeBoard, type NoticeBoard, type NoticeState } from '../../state/stores/transientNotice';
import { subscribeToAll } from '../../state/subscribeToAll';
import type { ForwardSubject } from '../../ui/thread/forward/forwarding';

/** The state of what lies over the shell; it ends with the shell. */
interface OverShell {
  /** The message that is being forwarded. */
  readonly forwarded: Store<ForwardSubject | null>;
  /** The sheet for reporting a person is open. */
  readonly reporting: Store<boolean>;
  /** Notices about the person's own actions. */
  readonly notices: NoticeBoard;
}

export const createOverShell = (clock: Clock): OverShell => ({
  forwarded: createStore<ForwardSubject | null>(null),
  reporting: createStore(false),
  notices: createNoticeBoard(clock),
});

/** The newer of two notices, as long as it shows. */
export const noticeToShow = (shell: NoticeState, root: NoticeState): string | null =>
  shell.raisedAt >= root.raisedAt ? (shell.notice ?? root.notice) : (root.notice ?? shell.notice);

/** The notices of the shell and of the phone, as one. */
export const joinNotices = (shell: NoticeBoard, root: NoticeBoard) => ({
  notice: {
    get: () => noticeToShow(shell.get(), root.get()),
    subscribe: subscribeToAll(shell, root),
  },
  dismiss() {
    shell.clear();
    root.clear();
  },
});

export const OverShellContext = createContext<OverShell | null>(null);

export function useOverShell(): OverShell {
  const over = useContext(OverShellContext);
  if (!over) throw new Error('There is no shell around this screen');
  return over;
}
