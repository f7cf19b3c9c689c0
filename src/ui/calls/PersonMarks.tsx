import type { CallTile } from '../../calls/callTiles';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, typeScale } from '../theme';
import { connStateLabel } from './callTexts';

export const MicOffMark = () => <Icon name="micOff" size={iconSize.marker} color={colors.dangerText} />;

/** Draws nothing while the connection holds. */
export function ConnectionNote({ state }: { readonly state: CallTile['connState'] }) {
  const label = connStateLabel(state);
  return label && <Text style={styles.connection}>{label}</Text>;
}

const styles = createStyles({
  connection: { flexShrink: 0, color: colors.warning, fontSize: typeScale.meta, fontWeight: '600' },
});
