import { preparedFrom } from '../../../media/send/preparedFrom';
import type { PreparedMedia } from '../../../media/types';
import { toast } from '../../../platform/screen/toast';
import { SAVE_NOTICES } from '../../../vocabulary/files/handingOn';
import type { PendingThreadRow } from '../list/unsentRows';
import type { Thread } from '../threadContext';

/**
 * Puts an unsent message with media back into the composer. The server deletes unused uploads after a while, so the
 * files are uploaded again, from the copies on this device.
 */
export async function takeBack({ conversation, draftKey }: Thread, row: PendingThreadRow): Promise<void> {
  const { media, drafts, selfUserId, history, unsent } = conversation;
  const { nonce, body: text, mentions: picked = [], attachments = [] } = row;
  if (!media || !drafts || !draftKey) return;
  const found = attachments.map(async (attachment): Promise<PreparedMedia[]> => {
    const file = await media.client.fileOf(attachment, selfUserId);
    return file ? [preparedFrom(attachment, file, media.client.nameOf(attachment))] : [];
  });
  const tray = (await Promise.all(found)).flat();
  const retention = await media.retentions.of(attachments);
  const send = unsent.sends.find((one) => one.nonce === nonce);
  // The button was pressed twice, and the message has been taken back already.
  if (!send) return;
  if (tray.length < attachments.length) {
    toast(SAVE_NOTICES.unavailable);
    return;
  }
  const replyTarget = history.messages.find(({ id }) => id === send.extra?.replyToId) ?? null;
  const draft = { text, picked, replyTarget, tray, retention, uploadError: null, uploadRefusal: null };
  drafts.handBack(draftKey, draft);
  unsent.discard(nonce);
}
