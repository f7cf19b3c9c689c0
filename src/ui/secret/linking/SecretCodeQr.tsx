import { useMemo } from 'react';
import { PixelRatio, View } from 'react-native';
import { createStyles } from '../../createStyles';
import { encodeQr, QR_MODULE_FILL, qrCard, sharpQrSize } from '../../people/qrCode';
import { Path, Svg } from '../../svg';
import { radius, space } from '../../theme';

interface SecretCodeQrProps {
  readonly value: string;
  /** For screen readers. */
  readonly label: string;
  /** Maximum width. The code is drawn smaller if its squares would not cover whole pixels. */
  readonly size: number;
}

/** A QR code for the camera of another device. */
export function SecretCodeQr({ value, label, size }: SecretCodeQrProps) {
  const code = useMemo(() => encodeQr(value), [value]);
  if (!code) return null;
  const ratio = PixelRatio.get();
  const side = sharpQrSize(code, size * ratio) / ratio;
  return (
    <View role="img" aria-label={label} style={styles.card}>
      <Svg width={side} height={side} viewBox={code.viewBox}>
        <Path d={code.path} fill={QR_MODULE_FILL} stroke="none" />
      </Svg>
    </View>
  );
}

const styles = createStyles({
  card: { ...qrCard, alignSelf: 'center', padding: space.xs, borderRadius: radius.sm },
});
