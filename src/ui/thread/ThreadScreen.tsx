import { type ReactNode, useState } from 'react';
import { View } from 'react-native';
import { useFrameFirst } from '../../state/hooks/useFrameFirst';
import { createStyles } from '../createStyles';
import { colors } from '../theme';
import { ComposerArea } from './composer/ComposerArea';
import { ComposerOutline } from './composer/ComposerOutline';
import { EmojiPanel } from './composer/EmojiPanel';
import type { Conversation } from './conversation';
import { ReadMark } from './list/ReadMark';
import { ThreadList } from './list/ThreadList';
import { ActionsSheet } from './sheets/ActionsSheet';
import { OpenLongMessage } from './sheets/OpenLongMessage';
import { OpenPins } from './sheets/OpenPins';
import { SelectionBar } from './sheets/SelectionBar';
import { ThreadHeader, type ThreadHeaderProps } from './ThreadHeader';
import { ThreadResets } from './ThreadResets';
import { createThread, ThreadProvider } from './threadContext';
import { OpenGallery } from './viewer/GallerySheet';
import { OpenPicture } from './viewer/OpenPicture';
import { OpenVideo } from './viewer/OpenVideo';

export interface ThreadScreenProps extends ThreadHeaderProps {
  /** Each conversation needs a `key` of its own, so that nothing of one shows in the next. */
  readonly conversation: Conversation;
  readonly banner?: ReactNode;
  /** Stands in place of the composer while posting is not allowed. */
  readonly composerBlock?: ReactNode;
}

/**
 * A conversation of any kind. Each part reads what it shows from the conversation itself, and is drawn again only when
 * that changes.
 */
export function ThreadScreen({ conversation, banner, composerBlock, ...header }: ThreadScreenProps) {
  const isFramed = useFrameFirst();
  const [thread] = useState(() => createThread(conversation));
  return (
    <ThreadProvider value={thread}>
      <View style={styles.screen}>
        <SelectionBar />
        <ThreadHeader {...header} />
        {isFramed ? (
          <>
            {banner}
            <ThreadList />
            <ReadMark />
            <ComposerArea block={composerBlock} />
            <EmojiPanel />
            <OpenLongMessage />
            <OpenPins />
            <OpenGallery />
            <OpenPicture />
            <OpenVideo />
            <ActionsSheet />
            <ThreadResets />
          </>
        ) : (
          <ComposerOutline />
        )}
      </View>
    </ThreadProvider>
  );
}

const styles = createStyles({ screen: { flex: 1, minHeight: 0, backgroundColor: colors.bg } });
