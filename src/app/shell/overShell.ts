import { createContext, useContext } from 'react';
import type { Clock } from '../../platform/clock';
import { createStore, type Store } from '../../state/store';
import { createNoticeBoard, type NoticeBoard, type NoticeState } from '../../state/stores/transientNotice';
import { subscribeToAll } from '../../state/subscribeToAll';
import type { ForwardSubject } from '../../ui/thread/forward/forwarding';

/** What lies over the shell and goes with it, whoever opened it. */
interface OverShell {
  /** The message that is being sent on. */
  readonly forwarded: Store<ForwardSubject | null>;
  /** The sheet that reports a person is open. */
  readonly reporting: Store<boolean>;
  /** What has become of the person's own steps. */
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
