import type { NotKept } from '../account/outboxFiles';
import type { GatewayConnection } from '../gateway/line/connection';
import type { Readable } from '../state/store';
import type { NoticeBoard } from '../state/stores/transientNotice';
import { subscribeToAll } from '../state/subscribeToAll';

const WHY: Readonly<Record<NotKept, string>> = {
  'no-room': 'No room left on this device.',
  unwritable: 'What you write can’t be kept on this device right now.',
};

/** Tells the person once when messages wait for the connection and can't be stored: they would end with the app. */
export function tellOfNotKept(
  notKept: Readable<NotKept | null>,
  connection: Readable<Pick<GatewayConnection, 'authed'>>,
  { showNotice }: Pick<NoticeBoard, 'showNotice'>,
): () => void {
  let isTold = false;
  return subscribeToAll(
    notKept,
    connection,
  )(() => {
    const reason = notKept.get();
    if (!reason) isTold = false;
    else if (!isTold && !connection.get().authed) {
      isTold = true;
      showNotice(`${WHY[reason]} Keep Rozerivu open until your messages are sent.`, { priority: true });
    }
  });
}
