import { useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { createNoticeBoard, NOTICE_MS, type NoticeBoard, type NoticeState } from '../stores/transientNotice';
import { useStore } from './useStore';

export type TransientNotice = NoticeState & Pick<NoticeBoard, 'showNotice'>;

/** The short notice over the app. Its lifetime `ms` is read at the first render only. */
export function useTransientNotice(ms = NOTICE_MS): TransientNotice {
  const [board] = useState(() => createNoticeBoard(systemClock, ms));
  useEffect(() => () => board.dispose(), [board]);
  return { ...useStore(board), showNotice: board.showNotice };
}
