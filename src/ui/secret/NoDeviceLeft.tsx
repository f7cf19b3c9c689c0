import { secretHistoryText } from '../../secretchat/texts/history';
import { secretPaneText } from '../../secretchat/texts/pane';
import { secretThreadText } from '../../secretchat/texts/thread';
import { ActionButton } from '../controls/ActionButton';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';
import { canRestore, startsFreshAtOnce } from './outcomes';
import { startFresh } from './ownKeys';
import { PendingResetText } from './PendingResetText';
import type { SecretPart } from './page/parts';
import { useRestore } from './page/useRestore';

const { reset } = secretPaneText;

/** The ways on for a person who has lost every device that could approve this one. */
export function NoDeviceLeft(part: SecretPart) {
  const { secret, busy, act } = part;
  const { state } = secret;
  const restore = useRestore(part);
  const pending = state.status?.pendingReset;
  return (
    <>
      <Text style={styles.title}>{secretThreadText.setup.noDeviceLeft}</Text>
      {canRestore(state) && (
        <ActionButton
          tone="plain"
          label={secretHistoryText.restore.button}
          disabled={busy}
          onPress={restore.begin}
        />
      )}
      {!pending && (
        <ActionButton
          tone="plain"
          label={reset.startAsk}
          disabled={busy}
          onPress={() => void act(() => startFresh(secret))}
        />
      )}
      <Text style={styles.hint}>
        {pending ? <PendingResetText {...pending} /> : reset.hint(true, startsFreshAtOnce(state))}
      </Text>
      {restore.sheet}
    </>
  );
}

const styles = createStyles({
  title: { paddingTop: space.sm, color: colors.text, fontSize: typeScale.body, fontWeight: '600' },
  hint: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
});
