import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { sampleAttachment, sampleMedia } from '../doubles/sampleMedia';
import { sampleConversation, sampleMessage } from '../doubles/sampleThread';
import { ThreadScreen } from '../ThreadScreen';

test('the card of a direct-only picture follows the presence of its sender', async () => {
  const held = sampleMedia();
  const onPhone = vi.spyOn(held.media.client, 'senderOnPhoneOnly').mockReturnValue(false);
  held.setDirect('a', { state: 'waiting', progress: null });
  const attachments = [sampleAttachment('a', { name: '', retention: 'direct' })];
  const conversation = sampleConversation({
    media: held.media,
    history: { messages: [sampleMessage(1, { fromUserId: 'noor', attachments, replyTo: undefined })] },
  });
  await render(
    <div style={{ display: 'flex', height: 800, width: 400 }}>
      <ThreadScreen conversation={conversation} onBack={() => {}} />
    </div>,
  );
  await expect.element(page.getByText(/Waiting for Noor to be online/)).toBeVisible();
  onPhone.mockReturnValue(true);
  conversation.set({});
  await expect.element(page.getByText(/Waiting for Noor to open Rozerivu/)).toBeVisible();
});
