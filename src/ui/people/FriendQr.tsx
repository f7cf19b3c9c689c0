import { memo, useMemo } from 'react';
import { View } from 'react-native';
import { friendLinkOf } from '../../vocabulary/people/friendLinks';
import { createStyles } from '../createStyles';
import { Path, Svg } from '../svg';
import { Text } from '../Text';
import { colors, radius, space, typeScale } from '../theme';
import { encodeQr, QR_MODULE_FILL, qrCard, sharpQrSize } from './qrCode';

const ROOM = 168;

interface FriendQrProps {
  /** Name and number, as in `Ada#0042`. */
  readonly handle: string;
  /** The person's name, for the caption. */
  readonly who: string;
}

/** Shows a handle as a QR code, for another phone to scan. */
export const FriendQr = memo(function FriendQr({ handle, who }: FriendQrProps) {
  const code = useMemo(() => {
    const link = friendLinkOf(handle);
    return link === undefined ? null : encodeQr(link);
  }, [handle]);
  const size = code ? sharpQrSize(code, ROOM) : ROOM;
  return (
    <View style={styles.row}>
      <View style={styles.card}>
        {code ? (
          <View role="img" aria-label={`QR code to add ${handle}`}>
            <Svg width={size} height={size} viewBox={code.viewBox}>
              <Path d={code.path} fill={QR_MODULE_FILL} stroke="none" />
            </Svg>
          </View>
        ) : (
          <View style={styles.fallback}>
            <Text style={styles.fallbackText}>Couldn't draw the code. Share the handle instead.</Text>
          </View>
        )}
      </View>
      <View style={styles.texts}>
        <Text style={styles.caption}>Scan to add {who} as a friend</Text>
        <Text style={styles.hint}>In the Rozerivu app, under Friends › Add a friend › Scan.</Text>
      </View>
    </View>
  );
});

const styles = createStyles({
  row: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: space.lg },
  card: { ...qrCard, flexShrink: 0, borderRadius: radius.md, overflow: 'hidden' },
  fallback: { width: ROOM, height: ROOM, padding: space.lg, alignItems: 'center', justifyContent: 'center' },
  fallbackText: { color: QR_MODULE_FILL, fontSize: typeScale.bodyLg, textAlign: 'center' },
  // Beside the code if there is room for words, else below it.
  texts: { flex: 1, minWidth: 120, gap: space.sm },
  caption: { color: colors.text, fontSize: typeScale.bodyLg, lineHeight: 20, fontWeight: '700' },
  hint: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
});
