import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import type { NoticeState } from '../../state/stores/transientNotice';
import { NoticeLine } from '../../ui/overlays/NoticeLine';
import { space } from '../../ui/theme';
import { useOverShell } from './overShell';

/** The newer of two notices, as long as it shows. */
export const noticeToShow = (shell: NoticeState, root: NoticeState): string | null =>
  shell.raisedAt >= root.raisedAt ? (shell.notice ?? root.notice) : (root.notice ?? shell.notice);

export const ShellNotice = ({ top }: { readonly top: number }) => (
  <NoticeLine
    notice={noticeToShow(useStore(useOverShell().notices), useStore(usePhone().notices))}
    place={{ top: top + space.sm }}
  />
);
