import { ActivityIndicator, Pressable, View } from 'react-native';
import type { PictureView, ShownPicture } from '../../../media/viewer/shownPicture';
import { type MediaTileState, mediaTileFace } from '../../../vocabulary/files/mediaTexts';
import { createStyles } from '../../createStyles';
import { Icon, type IconName } from '../../Icon';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { ROW_LONG_PRESS_MS } from '../row/messageRowRules';

type WaitingState = Exclude<MediaTileState, 'ready' | 'retrying'>;

const ICONS: Readonly<Record<WaitingState, IconName>> = {
  placeholder: 'download',
  failed: 'history',
  'disk-full': 'file',
  expired: 'send',
  requested: 'hourglass',
  unservable: 'searchX',
  'not-allowed': 'lock',
  deleted: 'trash',
  'waiting-key': 'key',
  'key-unavailable': 'lock',
};

interface PictureFaceProps {
  readonly picture: ShownPicture;
  readonly view: PictureView;
  /** Label for screen readers. */
  readonly name: string;
  /** Other devices can be asked for media that the server has lost. */
  readonly canRequest: boolean;
  readonly onLongPress?: () => void;
}

/** Covers the place of a missing picture, and says why it is missing and what can be done. */
export function PictureFace({ picture, view, name, canRequest, onLongPress }: PictureFaceProps) {
  const { state, isAsking } = view;
  switch (state) {
    case 'ready':
    case 'opening':
      return null;
    case 'loading':
    case 'retrying':
      return (
        <View style={styles.face}>
          <View role="img" aria-label={`Loading ${name.toLowerCase()}`}>
            <ActivityIndicator color={colors.onAccent} />
          </View>
          {state === 'retrying' && (
            <View role="status" aria-label={`${name}, retrying`}>
              <Pill label="Retrying…" />
            </View>
          )}
        </View>
      );
  }
  const { label, a11y, action } = mediaTileFace(state, canRequest);
  const icon = state === 'expired' && !action ? 'timer' : ICONS[state];
  if (!action) {
    return (
      <Pressable
        role={state === 'requested' || state === 'unservable' ? 'status' : 'img'}
        aria-label={a11y(name)}
        focusable={false}
        onLongPress={onLongPress}
        delayLongPress={ROW_LONG_PRESS_MS}
        style={[styles.face, styles.still]}
      >
        <Pill icon={icon} label={label} />
      </Pressable>
    );
  }
  return (
    <Pressable
      role="button"
      aria-label={a11y(name)}
      aria-busy={isAsking}
      aria-disabled={isAsking}
      onPress={action === 'request' ? () => void picture.request() : picture.load}
      onLongPress={onLongPress}
      delayLongPress={ROW_LONG_PRESS_MS}
      style={({ pressed }) => [styles.face, pressed && styles.pressed]}
    >
      <Pill icon={icon} label={label} isBusy={isAsking} />
    </Pressable>
  );
}

interface PillProps {
  readonly icon?: IconName;
  readonly label: string;
  readonly isBusy?: boolean;
}

const Pill = ({ icon, label, isBusy = false }: PillProps) => (
  <View style={styles.pill}>
    {isBusy ? (
      <ActivityIndicator size={14} color={colors.onAccent} />
    ) : (
      icon && <Icon name={icon} size={14} color={colors.onAccent} />
    )}
    <Text numberOfLines={2} style={styles.label}>
      {label}
    </Text>
  </View>
);

const styles = createStyles({
  face: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    padding: space.xs,
    // Drawn inside, because the tile would cut off an outline around it.
    outlineOffset: -3,
  },
  still: { cursor: 'auto' },
  pressed: { opacity: 0.7 },
  pill: {
    maxWidth: '100%',
    flexDirection: 'row',
    // On a small tile the label stands below its icon.
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'center',
    columnGap: 6,
    rowGap: 2,
    padding: 6,
    borderRadius: radius.md,
    backgroundColor: colors.mediaPlate,
  },
  label: {
    maxWidth: '100%',
    color: colors.onAccent,
    fontSize: typeScale.meta,
    fontWeight: '600',
    textAlign: 'center',
  },
});
