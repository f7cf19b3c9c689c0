import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import type { NoticeState } from '../../state/stores/transientNotice';
import { NoticeLine } from '../../ui/overlays/NoticeLine';
import { space } from '../../ui/theme';
import { useOverShell } from './overShell';

/** The newer of two notices, as long as it shows. */
export const noticeToShow = (shell: NoticeState, root: NoticeState): string | null =>
  shell.raisedAt >= root.raisedAt ? (shell.notice ?? root.notice) : (root.notice ?? shell.notice);

export function ShellNotice({ top }: { readonly top: number }) {
  const [shell, root] = [useOverShell().notices, usePhone().notices];
  return (
    <NoticeLine
      notice={noticeToShow(useStore(shell), useStore(root))}
      place={{ top: top + space.sm }}
      onDismiss={() => {
        shell.clear();
        root.clear();
      }}
    />
  );
}
