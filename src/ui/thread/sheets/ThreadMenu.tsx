import { useState } from 'react';
import { patch } from '../../../state/store';
import { IconButton } from '../../controls/IconButton';
import { closeComposerPanels, useConversation, useThread } from '../threadContext';
import { type ThreadMenuRow, ThreadMenuSheet } from './ThreadMenuSheet';

const NO_ROWS: readonly ThreadMenuRow[] = [];

/** Opens the menu of the conversation. Draws nothing if the menu would be empty. */
export function ThreadMenu({ rows = NO_ROWS }: { readonly rows?: readonly ThreadMenuRow[] }) {
  const thread = useThread();
  const title = useConversation((conversation) => conversation.title);
  const hasPins = useConversation(({ pins }) => pins !== undefined);
  const hasGallery = useConversation(
    ({ media, ref }) => media?.offers().canSend === true && ref !== undefined,
  );
  const [isOpen, setOpen] = useState(false);
  const pinned: ThreadMenuRow = {
    key: 'pins',
    label: 'Pinned messages',
    icon: 'pin',
    testID: 'thread-pins',
    onPress: () => {
      thread.conversation.pins?.request();
      patch(thread.state, { pinsOpen: true });
    },
  };
  const gallery: ThreadMenuRow = {
    key: 'media',
    label: 'Media gallery',
    icon: 'image',
    testID: 'thread-media',
    onPress: () => patch(thread.state, { galleryOpen: true }),
  };
  const all = [...(hasGallery ? [gallery] : []), ...(hasPins ? [pinned] : []), ...rows];
  if (all.length === 0) return null;
  const open = () => {
    closeComposerPanels(thread);
    setOpen(true);
  };
  return (
    <>
      <IconButton
        name="more"
        variant="plain"
        accessibilityLabel={`More for ${title}`}
        testID="thread-more"
        onPress={open}
      />
      {isOpen && <ThreadMenuSheet title={title} rows={all} onClose={() => setOpen(false)} />}
    </>
  );
}
