import { useCallback, useEffect, useMemo, useState } from 'react';
import { FlatList, Pressable, useWindowDimensions, View } from 'react-native';
import { type GalleryState, MediaGallery } from '../../../media/viewer/mediaGallery';
import { useStore } from '../../../state/hooks/useStore';
import { patch } from '../../../state/store';
import type { ConversationRef } from '../../../vocabulary/chat/places';
import { monthYear } from '../../../vocabulary/dates/timeLabels';
import { flattenMediaHistory, type GalleryEntry, gallerySections } from '../../../vocabulary/files/media';
import { ActionButton } from '../../controls/ActionButton';
import { HitArea } from '../../controls/HitArea';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetHeading } from '../../overlays/SheetHeading';
import { Text } from '../../Text';
import { colors, space, touch, typeScale } from '../../theme';
import { GRID_GAP, GridRow } from '../media/GridRow';
import { MediaTile } from '../media/MediaTile';
import { useMedia } from '../media/useMedia';
import { useConversation, useThread, useThreadState } from '../threadContext';
import { type GalleryRow, galleryRows } from './galleryRows';
import { Lightbox } from './Lightbox';

const COLUMNS = 3;
const SHEET_SHARE = 0.78;

/** The sheet with all pictures of the conversation. */
export function OpenGallery() {
  const { ref } = useThread().conversation;
  return useThreadState(({ galleryOpen }) => galleryOpen) && ref && <GallerySheet conversationRef={ref} />;
}

function GallerySheet({ conversationRef }: { readonly conversationRef: ConversationRef }) {
  const { state, list } = useThread();
  const { sync } = useMedia();
  const [gallery] = useState(() => new MediaGallery(sync, conversationRef));
  useEffect(() => () => gallery.close(), [gallery]);
  const now = useStore(gallery);
  const blockedIds = useConversation(({ people }) => people.blockedIds);
  const entries = useMemo(() => flattenMediaHistory(now.items, blockedIds), [now.items, blockedIds]);
  const pictures = useMemo(
    () =>
      entries.map(({ att: attachment, fromUserId: senderId, messageId }) => ({
        attachment,
        senderId,
        conversationRef,
        messageId,
      })),
    [entries, conversationRef],
  );
  const [viewed, setViewed] = useState<number | null>(null);
  const { height } = useWindowDimensions();

  const close = useCallback(() => patch(state, { galleryOpen: false }), [state]);
  const jump = useCallback(
    (entry: GalleryEntry | undefined) => {
      close();
      if (entry) list.current?.jumpTo(entry.messageId);
    },
    [close, list],
  );
  return (
    <BottomSheet accessibilityLabel="Media" onClose={close} sheetStyle={{ height: height * SHEET_SHARE }}>
      <SheetHeading icon="image" title="Media" />
      {entries.length === 0 ? (
        <NoPictures now={now} onLookFurther={gallery.lookFurther} />
      ) : (
        <PictureList
          entries={entries}
          conversationRef={conversationRef}
          footer={<Footer now={now} onLookFurther={gallery.lookFurther} />}
          onNearEnd={gallery.loadOlder}
          onView={setViewed}
          onJump={jump}
        />
      )}
      {viewed !== null && (
        <Lightbox
          pictures={pictures}
          first={viewed}
          more={{ ...now, loadOlder: gallery.loadOlder, lookFurther: gallery.lookFurther }}
          onShowInChat={(index) => jump(entries[index])}
          onClose={() => setViewed(null)}
        />
      )}
    </BottomSheet>
  );
}

interface PictureListProps {
  readonly entries: readonly GalleryEntry[];
  readonly conversationRef: ConversationRef;
  readonly footer: React.ReactElement;
  readonly onNearEnd: () => void;
  readonly onView: (index: number) => void;
  readonly onJump: (entry: GalleryEntry) => void;
}

function PictureList(props: PictureListProps) {
  const { entries, conversationRef, footer, onNearEnd, onView, onJump } = props;
  const rows = useMemo(() => galleryRows(gallerySections(entries, monthYear), COLUMNS), [entries]);
  const drawRow = useCallback(
    ({ item }: { readonly item: GalleryRow }) =>
      item.kind === 'month' ? (
        <Text role="heading" style={styles.month}>
          {item.label}
        </Text>
      ) : (
        <View style={styles.row}>
          <GridRow row={item.row}>
            {({ entry, index }, place) => (
              <View key={entry.att.mediaId} style={place}>
                <MediaTile
                  attachment={entry.att}
                  senderId={entry.fromUserId}
                  conversationRef={conversationRef}
                  messageId={entry.messageId}
                  name={`Picture ${index + 1}`}
                  onOpen={() => onView(index)}
                  style={styles.tile}
                />
                <JumpButton entry={entry} index={index} onJump={onJump} />
              </View>
            )}
          </GridRow>
        </View>
      ),
    [conversationRef, onView, onJump],
  );
  return (
    <FlatList
      testID="gallery-grid"
      data={rows}
      keyExtractor={({ key }) => key}
      renderItem={drawRow}
      // Keeps few rows mounted: pictures take much memory, and come back at once.
      windowSize={5}
      onEndReached={onNearEnd}
      onEndReachedThreshold={0.5}
      ListFooterComponent={footer}
      style={styles.list}
    />
  );
}

interface JumpButtonProps extends Pick<PictureListProps, 'onJump'> {
  readonly entry: GalleryEntry;
  readonly index: number;
}

const JumpButton = ({ entry, index, onJump }: JumpButtonProps) => (
  <Pressable
    role="button"
    aria-label={`Show picture ${index + 1} in the chat`}
    testID={`gallery-jump-${entry.att.mediaId}`}
    onPress={() => onJump(entry)}
    style={({ pressed }) => [styles.jump, pressed && styles.pressed]}
  >
    <HitArea x={(touch.min - JUMP) / 2} y={(touch.min - JUMP) / 2} />
    <Icon name="chat" size={16} color={colors.onAccent} />
  </Pressable>
);

interface StretchProps {
  readonly now: GalleryState;
  readonly onLookFurther: () => void;
}

/** Shown while there are no pictures. */
function NoPictures({ now, onLookFurther }: StretchProps) {
  const { hasFailed, isLoaded, isLoading, hasMore, olderFailed } = now;
  if (hasFailed) return <Line testID="gallery-unavailable" text="Media gallery unavailable." />;
  if (!isLoaded || isLoading) return <Line text="Loading…" />;
  if (!hasMore) return <Line testID="gallery-empty" text="No photos shared yet." />;
  return (
    <View style={styles.further}>
      <Line text={olderFailed ? "Couldn't load older photos." : 'No photos in the recent messages.'} />
      <FurtherButton olderFailed={olderFailed} testID="gallery-look-further" onPress={onLookFurther} />
    </View>
  );
}

function Footer({ now, onLookFurther }: StretchProps) {
  const { hasMore, isLoading, olderFailed } = now;
  if (!hasMore) return null;
  if (isLoading) return <Line text="Loading more…" />;
  return (
    <View style={styles.further}>
      {olderFailed && <Line text="Couldn't load older photos." />}
      <FurtherButton
        olderFailed={olderFailed}
        testID={olderFailed ? 'gallery-retry-older' : 'gallery-look-further-footer'}
        onPress={onLookFurther}
      />
    </View>
  );
}

interface FurtherButtonProps extends Pick<GalleryState, 'olderFailed'> {
  readonly testID: string;
  readonly onPress: () => void;
}

const FurtherButton = ({ olderFailed, testID, onPress }: FurtherButtonProps) => (
  <ActionButton
    tone="plain"
    label={olderFailed ? 'Try again' : 'Look further back'}
    testID={testID}
    onPress={onPress}
  />
);

const Line = ({ testID, text }: { readonly testID?: string; readonly text: string }) => (
  <Text role="status" testID={testID} style={styles.line}>
    {text}
  </Text>
);

const JUMP = 32;

const styles = createStyles({
  list: { flex: 1, minHeight: 0, paddingHorizontal: space.xs },
  month: {
    paddingTop: space.md,
    paddingBottom: space.sm,
    color: colors.textDim,
    fontSize: typeScale.body,
    fontWeight: '700',
  },
  row: { paddingBottom: GRID_GAP },
  tile: { flex: 1 },
  jump: {
    position: 'absolute',
    right: space.xs,
    bottom: space.xs,
    width: JUMP,
    height: JUMP,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: JUMP / 2,
    backgroundColor: colors.mediaPlate,
  },
  pressed: { opacity: 0.65 },
  line: {
    paddingHorizontal: space.md,
    paddingVertical: space.lg,
    textAlign: 'center',
    color: colors.textDim,
    fontSize: typeScale.bodyLg,
  },
  further: { alignItems: 'center', paddingBottom: space.lg },
});
