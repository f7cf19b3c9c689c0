import { View } from 'react-native';

/**
 * Widens the touch area of the pressable it is drawn in. The browser knows no `hitSlop`, but a touch on a
 * child counts for its parent, wherever the child lies.
 */
export function HitArea({ x = 0, y = 0 }: { x?: number; y?: number }) {
  if (x <= 0 && y <= 0) return null;
  return <View aria-hidden style={{ position: 'absolute', left: -x, right: -x, top: -y, bottom: -y }} />;
}
