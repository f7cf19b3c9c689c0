import { useEffect, useMemo, useState } from 'react';
import { View } from 'react-native';
import { LightboxPager, type PagedPictures, type PagerActions } from '../../../media/viewer/lightboxPager';
import type { PictureSubject } from '../../../media/viewer/shownPicture';
import { useGiven } from '../../../state/hooks/useGiven';
import { useSameRecord } from '../../../state/hooks/useSameRecord';
import { useStore } from '../../../state/hooks/useStore';
import { useTransientNotice } from '../../../state/hooks/useTransientNotice';
import { SAVE_NOTICES } from '../../../vocabulary/files/handingOn';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { ModalWindow } from '../../overlays/ModalWindow';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';
import { Picture } from '../media/Picture';
import { PictureFace } from '../media/PictureFace';
import { placeholderFor } from '../media/placeholder';
import { useMedia, usePictureAddress, useShownPicture } from '../media/useMedia';
import { useConversation } from '../threadContext';

const SAVED_MS = 4000;

/** Whether there are pictures beyond those that are loaded, and how to load them. */
interface MorePictures extends Omit<PagedPictures, 'keys'>, PagerActions {}

interface LightboxProps {
  readonly pictures: readonly PictureSubject[];
  /** Index of the picture that is shown first. */
  readonly first: number;
  readonly more?: MorePictures;
  /** Goes to the message of the picture with this index. */
  readonly onShowInChat?: (index: number) => void;
  readonly onClose: () => void;
}

/** One picture at a time, over the whole screen. */
export function Lightbox({ pictures, first, more, onShowInChat, onClose }: LightboxProps) {
  const count = pictures.length;
  const keys = useMemo(() => pictures.map(({ attachment }) => attachment.mediaId), [pictures]);
  const { hasMore = false, isLoading = false, olderFailed = false } = more ?? {};
  const paged = useGiven(useSameRecord({ keys, hasMore, isLoading, olderFailed }));
  const [pager] = useState(() => new LightboxPager(paged, first, more));
  useEffect(() => () => pager.close(), [pager]);
  const { index, canGoBack, canGoOn, isWaiting, failedAtEnd } = useStore(pager);
  const { bottom } = useSafeInsets();
  const shown = pictures[index];
  if (!shown) return null;
  const isOneOfMany = count > 1 || hasMore;
  return (
    <ModalWindow label="Pictures" onBack={onClose}>
      <View style={styles.window}>
        <Page
          key={shown.attachment.mediaId}
          picture={shown}
          place={isOneOfMany ? { index, count, hasMore } : undefined}
          failedAtEnd={failedAtEnd}
          onShowInChat={onShowInChat && (() => onShowInChat(index))}
          onClose={onClose}
        />
        {isOneOfMany && (
          <View style={[styles.bar, styles.foot, { paddingBottom: bottom + space.sm }]}>
            <IconButton
              name="back"
              size={40}
              disabled={!canGoBack}
              accessibilityLabel="Previous image"
              onPress={() => pager.go(-1)}
            />
            <IconButton
              name="chevronRight"
              size={40}
              disabled={!canGoOn || isWaiting}
              accessibilityLabel={isWaiting ? 'Loading older images' : 'Next image'}
              onPress={() => pager.go(1)}
            />
          </View>
        )}
      </View>
    </ModalWindow>
  );
}

interface PageProps extends Pick<LightboxProps, 'onClose'> {
  readonly picture: PictureSubject;
  /** Absent if there is only one picture. */
  readonly place?: { readonly index: number; readonly count: number; readonly hasMore: boolean };
  readonly failedAtEnd: boolean;
  readonly onShowInChat?: () => void;
}

const BY_TAP_ALONE = { loadsByItself: false, persists: false };

function Page({ picture: subject, place, failedAtEnd, onShowInChat, onClose }: PageProps) {
  const { attachment, senderId } = subject;
  const { client } = useMedia();
  const picture = useShownPicture(subject, BY_TAP_ALONE);
  const view = useStore(picture);
  const url = usePictureAddress(subject, view.file);
  const canRequest = useConversation(({ media }) => media?.offers().canRequest ?? false);
  const { notice, showNotice } = useTransientNotice(SAVED_MS);
  const [isSaving, setSaving] = useState(false);
  const { top } = useSafeInsets();
  const { uri, color, isTransparent } = placeholderFor(attachment.blurhash);

  const save = async () => {
    setSaving(true);
    const text = SAVE_NOTICES[await client.save(attachment, senderId)];
    setSaving(false);
    if (text) showNotice(text);
  };
  const position = place && `${place.index + 1} of ${place.count}${place.hasMore ? ' or more' : ''}`;
  return (
    <>
      <View style={[styles.bar, { paddingTop: top + space.sm }]}>
        <IconButton
          name="close"
          variant="plain"
          glyphSize={iconSize.lg}
          accessibilityLabel="Close image"
          testID="lightbox-close"
          onPress={onClose}
        />
        <Text numberOfLines={1} style={styles.title}>
          {client.nameOf(attachment) || 'Image'}
        </Text>
        {place && (
          <Text aria-label={position} style={styles.place}>
            {place.index + 1}/{place.count}
            {place.hasMore && '+'}
          </Text>
        )}
        {onShowInChat && (
          <IconButton
            name="chat"
            variant="plain"
            accessibilityLabel="Show in chat"
            testID="lightbox-show-in-chat"
            onPress={onShowInChat}
          />
        )}
        {url && (
          <IconButton
            name="download"
            variant="plain"
            disabled={isSaving}
            accessibilityLabel="Save image to device"
            testID="lightbox-save"
            onPress={() => void save()}
          />
        )}
      </View>
      <View aria-live="polite" style={styles.notes}>
        {failedAtEnd && <Text style={styles.note}>Couldn't load more</Text>}
        {notice !== null && <Text style={styles.note}>{notice}</Text>}
      </View>
      <View style={styles.stage}>
        <View aria-hidden testID="lightbox-stage" style={styles.fill} {...{ onClick: onClose }} />
        {url ? (
          <View role="img" aria-label={position ? `Image ${position}` : 'Image'} style={styles.still}>
            <Picture url={url} fit="contain" isTransparent={isTransparent} />
          </View>
        ) : (
          <View style={[styles.still, !uri && { backgroundColor: color }]}>
            {uri && <Picture url={uri} fit="contain" />}
          </View>
        )}
        {!url && (
          <View style={styles.face}>
            <PictureFace picture={picture} view={view} name="Image" canRequest={canRequest} />
          </View>
        )}
      </View>
    </>
  );
}

const FILL = { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 } as const;

const styles = createStyles({
  window: { flex: 1, backgroundColor: '#000000' },
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.sm,
    paddingBottom: space.sm,
  },
  foot: { justifyContent: 'space-between', paddingTop: space.sm },
  title: { flex: 1, color: colors.text, fontSize: typeScale.title, fontWeight: '600' },
  place: { color: colors.textDim, fontSize: typeScale.body },
  notes: { position: 'relative', zIndex: 1, height: 0, alignItems: 'center' },
  note: {
    paddingVertical: space.sm,
    paddingHorizontal: space.lg,
    borderRadius: radius.pill,
    color: colors.text,
    fontSize: typeScale.body,
    backgroundColor: colors.bgElevated,
  },
  stage: { flex: 1, minHeight: 0 },
  fill: FILL,
  still: { ...FILL, pointerEvents: 'none' },
  face: { ...FILL, margin: 'auto', width: 200, height: 120 },
});
