import { useState } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { randomUuid } from '../../platform/random';
import { useLatest } from '../../state/hooks/useLatest';
import { patch } from '../../state/store';
import { type DraftKey, draftKeyFor } from '../../state/stores/drafts';
import { typingLabel } from '../../vocabulary/people/presence';
import { EmojiPicker } from '../emoji/picker/EmojiPicker';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';
import { Composer } from './composer/Composer';
import { EMOJI_PANEL_HEIGHT, useComposerLift } from './composer/composerLift';
import { ThreadList } from './list/ThreadList';
import { mediaSlots } from './media/mediaSlots';
import { ActionsSheet } from './sheets/ActionsSheet';
import { LongMessageSheet } from './sheets/LongMessageSheet';
import { copyNotice, fullTextOf } from './sheets/messageCopy';
import { PinnedSheet } from './sheets/PinnedSheet';
import { SelectionBar } from './sheets/SelectionBar';
import { ThreadMenuSheet } from './sheets/ThreadMenuSheet';
import { ThreadHeader } from './ThreadHeader';
import {
  closeComposerPanels,
  createThreadState,
  type Thread,
  ThreadProvider,
  useThread,
  useThreadState,
} from './threadContext';
import type { ThreadMenuRow, ThreadScreenProps } from './threadTypes';
import { useThreadResets } from './useThreadResets';

/** A conversation of any kind. Each gets a screen of its own, so that nothing of one shows in the next. */
export function ThreadScreen(screen: ThreadScreenProps) {
  const draftKey = draftKeyFor(screen.selfUserId, screen.conversationRef);
  return (
    <OpenThread key={draftKey ?? screen.restoreKey ?? screen.title} screen={screen} draftKey={draftKey} />
  );
}

function OpenThread({ screen, draftKey }: { screen: ThreadScreenProps; draftKey: DraftKey | null }) {
  const props = useLatest(screen);
  const [thread] = useState<Thread>(() => ({
    state: createThreadState(),
    props,
    draftKey,
    composerKey: draftKey ?? `thread-${randomUuid()}`,
    composer: { current: null },
    list: { current: null },
  }));
  useThreadResets(thread, screen);
  const menu = menuRowsOf(thread, screen);
  return (
    <ThreadProvider value={thread}>
      <View style={styles.screen}>
        <SelectionBar screen={screen} />
        <ThreadHeader screen={screen} hasMenu={menu.length > 0} />
        {screen.banner}
        <ThreadList screen={screen} />
        <LiftedComposer screen={screen} />
        <EmojiPanel />
        <Sheets screen={screen} menu={menu} />
        <ActionsSheet screen={screen} />
      </View>
    </ThreadProvider>
  );
}

function menuRowsOf(thread: Thread, screen: ThreadScreenProps): readonly ThreadMenuRow[] {
  const { pins, menuRows = [], conversationRef } = screen;
  const rows: ThreadMenuRow[] = [];
  if (mediaSlots.MediaGallery && conversationRef) {
    const onPress = () => {
      closeComposerPanels(thread);
      patch(thread.state, { galleryOpen: true });
    };
    rows.push({ key: 'media', label: 'Media gallery', icon: 'image', testID: 'thread-media', onPress });
  }
  if (pins) {
    const onPress = () => {
      closeComposerPanels(thread);
      pins.request();
      patch(thread.state, { pinsOpen: true });
    };
    rows.push({ key: 'pins', label: 'Pinned messages', icon: 'pin', testID: 'thread-pins', onPress });
  }
  return [...rows, ...menuRows];
}

function LiftedComposer({ screen }: { screen: ThreadScreenProps }) {
  const { typingNames = [], canPost = true, secret } = screen;
  const room = useComposerLift(useThreadState(({ drawer }) => drawer));
  return (
    <Animated.View style={{ paddingBottom: room }}>
      <Text
        aria-hidden={typingNames.length === 0}
        numberOfLines={1}
        testID="thread-typing"
        style={styles.typing}
      >
        {typingLabel(typingNames) || ' '}
      </Text>
      <Composer screen={screen} />
      {!canPost && (
        <View style={styles.readOnly}>
          {secret?.composerBlock ?? (
            <Text style={styles.readOnlyText}>You don't have permission to post in this channel.</Text>
          )}
        </View>
      )}
    </Animated.View>
  );
}

/** Lies where the keyboard was, so that picking several emoji moves nothing. */
function EmojiPanel() {
  const { composer } = useThread();
  const { bottom } = useSafeInsets();
  const isOpen = useThreadState(({ drawer }) => drawer === 'browse');
  if (!isOpen) return null;
  return (
    <View style={{ height: EMOJI_PANEL_HEIGHT + bottom, paddingBottom: bottom }}>
      <EmojiPicker
        showSearch={false}
        onSearch={() => composer.current?.openEmojiSearch()}
        onPick={(emoji) => composer.current?.insertEmoji(emoji)}
      />
    </View>
  );
}

function Sheets({ screen, menu }: { screen: ThreadScreenProps; menu: readonly ThreadMenuRow[] }) {
  const { title, selfUserId, resolveAuthor, blockedIds, pins, onPin, canPin = true } = screen;
  const { conversationRef } = screen;
  const { state, list } = useThread();
  const { menuOpen, pinsOpen, galleryOpen, longTarget } = useThreadState((all) => all);
  const { MediaGallery } = mediaSlots;
  const jump = (messageId: string) => list.current?.jumpTo(messageId);
  return (
    <>
      {menuOpen && (
        <ThreadMenuSheet title={title} rows={menu} onClose={() => patch(state, { menuOpen: false })} />
      )}
      {longTarget && (
        <LongMessageSheet
          target={longTarget}
          fetchFull={(id, editedAt) => fullTextOf({ id, editedAt }, screen)}
          selfId={selfUserId}
          onClose={() => patch(state, { longTarget: null })}
          onCopied={copyNotice}
        />
      )}
      {pinsOpen && pins && (
        <PinnedSheet
          records={pins.records}
          selfUserId={selfUserId}
          resolveAuthor={resolveAuthor}
          blockedIds={blockedIds}
          canUnpin={onPin !== undefined && canPin}
          onUnpin={(messageId) => onPin?.(messageId, false)}
          onJump={jump}
          onClose={() => patch(state, { pinsOpen: false })}
        />
      )}
      {galleryOpen && MediaGallery && conversationRef && (
        <MediaGallery
          conversationRef={conversationRef}
          blockedIds={blockedIds}
          onJump={jump}
          onClose={() => patch(state, { galleryOpen: false })}
        />
      )}
    </>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1, minHeight: 0, backgroundColor: colors.bg },
  typing: {
    paddingHorizontal: space.lg,
    paddingVertical: 2,
    color: colors.textFaint,
    fontSize: typeScale.meta,
    fontStyle: 'italic',
  },
  readOnly: {
    padding: space.lg,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: colors.border,
  },
  readOnlyText: { color: colors.textDim, fontSize: typeScale.body, textAlign: 'center' },
});
