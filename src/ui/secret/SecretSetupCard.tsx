import { useEffect } from 'react';
import { View } from 'react-native';
import { bringIntoView } from '../../platform/input/focus';
import { isRunLive } from '../../secretchat/sync/syncState';
import { secretRefusalText } from '../../secretchat/texts/dialogs';
import { secretPaneText } from '../../secretchat/texts/pane';
import { secretThreadText } from '../../secretchat/texts/thread';
import { ActionButton } from '../controls/ActionButton';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, space, typeScale } from '../theme';
import { RunCard } from './linking/RunCard';
import { type DeviceSetupStep, joiningRun, secretDeviceStep } from './linking/runText';
import { useRunOnScreen } from './linking/useRunOnScreen';
import { NoDeviceLeft } from './NoDeviceLeft';
import { approveHint, leftText } from './outcomes';
import type { SecretIdentity } from './types';
import { useFate, useSecretAct } from './useSecretAct';

const { thisDevice } = secretPaneText;
const { setup } = secretThreadText;

const TITLES: Readonly<Record<DeviceSetupStep, string>> = {
  checking: setup.checking,
  'setting-up': setup.settingUp,
  'set-up': setup.setUpTitle,
  approve: setup.approveTitle,
  displaced: setup.displacedTitle,
};

/** Shown in a secret thread until this phone can read it, with the next step towards that. */
export function SecretSetupCard({ identity }: { readonly identity: SecretIdentity }) {
  const step = secretDeviceStep(identity.state);
  return step && <Card identity={identity} step={step} />;
}

function Card({ identity, step }: { readonly identity: SecretIdentity; readonly step: DeviceSetupStep }) {
  const { state, controller } = identity;
  const { enabled, vault, run } = state;
  const kind = vault?.kind;
  // biome-ignore lint/correctness/useExhaustiveDependencies(kind): another standing of this phone asks anew
  useEffect(() => {
    if (enabled) controller.identity.requestStatus();
  }, [enabled, kind, controller]);
  const startRun = useRunOnScreen(controller);
  const { busy, message, setMessage, act } = useSecretAct();
  useFate(state, message, setMessage);
  const waits = step === 'checking' || step === 'setting-up';
  const held = busy || isRunLive(run);
  const joining = joiningRun(state);
  const displaced = vault?.kind === 'device' && vault.displaced;
  return (
    <View style={styles.card}>
      <View style={styles.head}>
        <Icon name="lock" size={iconSize.sm} color={colors.textDim} />
        <Text role="heading" aria-live="polite" style={waits ? styles.hint : styles.title}>
          {TITLES[step]}
        </Text>
      </View>
      {!waits && (
        <Text style={styles.hint}>{step === 'set-up' ? thisDevice.noneHint : approveHint(state)}</Text>
      )}
      {/* The pressed button stays, with the focus: the server may refuse, and the person tries again. */}
      {(step === 'set-up' || (busy && step === 'setting-up')) && (
        <ActionButton
          label={thisDevice.setUp}
          disabled={busy}
          onPress={() =>
            void act(async () => {
              const outcome = await controller.identity.setUp();
              return outcome === 'ok' ? null : secretRefusalText(outcome);
            })
          }
        />
      )}
      {step === 'approve' && (
        <ActionButton
          label={thisDevice.showCode}
          disabled={held}
          onPress={() =>
            void act(async () => {
              await startRun(() => controller.joining.join());
              return null;
            })
          }
        />
      )}
      {joining && <RunCard run={joining} onCancel={() => controller.cancelRun()} />}
      {step === 'approve' && !displaced && (!joining || joining.phase === 'failed') && (
        <NoDeviceLeft secret={identity} busy={held} act={act} />
      )}
      {displaced && !waits && (
        <ActionButton
          tone="danger"
          label={thisDevice.removeDisplaced}
          disabled={held}
          onPress={() => void act(async () => leftText(await controller.ownDevices.leave()))}
        />
      )}
      <View aria-live="polite">
        {message && (
          <Text ref={bringIntoView} style={[styles.hint, message.tone && { color: colors.dangerText }]}>
            {message.text}
          </Text>
        )}
      </View>
    </View>
  );
}

const styles = createStyles({
  // Has no border or background: the thread draws the frame.
  card: { gap: space.sm },
  head: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  title: { flexShrink: 1, color: colors.text, fontSize: typeScale.title, fontWeight: '700' },
  hint: { flexShrink: 1, color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
});
