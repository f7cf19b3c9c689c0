import { View } from 'react-native';

/**
 * Enlarges the touch area of the pressable around it. The browser ignores `hitSlop`, but a touch on a child counts for
 * its parent, even outside the parent's box.
 */
export function HitArea({ x = 0, y = 0 }: { x?: number; y?: number }) {
  if (x <= 0 && y <= 0) return null;
  return <View aria-hidden style={{ position: 'absolute', left: -x, right: -x, top: -y, bottom: -y }} />;
}
