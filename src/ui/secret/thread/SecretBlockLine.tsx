import { View } from 'react-native';
import type { SecretSendBlock } from '../../../secretchat/messages/sealing';
import { SECRET_COMPARE_NEW } from '../../../secretchat/texts/contacts';
import { secretHistoryText } from '../../../secretchat/texts/history';
import { secretThreadText } from '../../../secretchat/texts/thread';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text } from '../../Text';
import { colors, iconSize, space, typeScale } from '../../theme';

const TEXT = secretThreadText;

interface SecretBlockLineProps {
  readonly block: SecretSendBlock;
  readonly name: string;
  readonly onCompare: () => void;
  readonly onAcceptOwnKeys: () => void;
}

/** Stands in place of the composer, and says why nothing can be written. */
export function SecretBlockLine({ block, name, onCompare, onAcceptOwnKeys }: SecretBlockLineProps) {
  const isAlarming = block === 'peer-tampered';
  return (
    <View style={styles.block}>
      <View style={styles.row}>
        <Icon name="lock" size={iconSize.sm} color={isAlarming ? colors.danger : colors.warning} />
        <Text aria-live="polite" style={[styles.text, isAlarming && styles.alarming]}>
          {TEXT.block(block, name)}
        </Text>
      </View>
      {block === 'peer-changed' && (
        <ActionButton tone="plain" label={SECRET_COMPARE_NEW} onPress={onCompare} />
      )}
      {block === 'disowned' && (
        <ActionButton tone="plain" label={secretHistoryText.disowned.undo} onPress={onAcceptOwnKeys} />
      )}
    </View>
  );
}

const styles = createStyles({
  block: { gap: space.md },
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: space.sm },
  text: { flexShrink: 1, color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
  alarming: { color: colors.dangerText, fontWeight: '700' },
});
