import { certifiedView } from '../../../secretchat/sync/syncState';
import { secretRefusalText } from '../../../secretchat/texts/dialogs';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import type { RunStarter } from '../linking/useRunOnScreen';
import { approveHint, leftText } from '../outcomes';
import type { SecretPart } from './parts';
import { SecretRecoverActions } from './SecretRecoverActions';

const { thisDevice, result } = secretPaneText;

interface ThisPhoneProps extends SecretPart {
  readonly startRun: RunStarter;
}

/** Says whether this phone can read the secret chats, and offers the next step. */
export function ThisPhone({ secret, busy, act, startRun }: ThisPhoneProps) {
  const { state, controller } = secret;
  const { vault, status, run, v2Switch, vaultError } = state;
  const leave = (label: string, hint?: string) => (
    <SettingsAction
      tone="danger"
      label={label}
      hint={hint}
      disabled={busy}
      onPress={() => void act(async () => leftText(await controller.ownDevices.leave()))}
    />
  );

  const certified = certifiedView(vault);
  if (certified) {
    return (
      <>
        <SettingsNote>
          {thisDevice.certifiedHint}
          {'\n'}
          {certified.fingerprint.join('  ')}
        </SettingsNote>
        {leave(thisDevice.leave)}
      </>
    );
  }
  const device = vault?.kind === 'device' ? vault : null;
  const displaced = device?.displaced === true;
  // Removing this phone is the only way to get rid of keys that can't be read or used.
  const canLeave = displaced || device?.awaitingKey !== undefined || (!vault && vaultError !== null);
  const leaving = canLeave && leave(thisDevice.removeDisplaced, displaced ? thisDevice.displacedHint : '');
  if (!status) {
    return (
      <>
        <SettingsNote>{thisDevice.checking}</SettingsNote>
        {leaving}
      </>
    );
  }
  if (!status.hasIdentity || state.settingUp) {
    return (
      leaving || (
        <SettingsAction
          label={thisDevice.setUp}
          hint={thisDevice.noneHint}
          disabled={busy}
          busy={state.settingUp}
          onPress={() =>
            void act(async () => {
              const outcome = await controller.identity.setUp();
              return outcome === 'ok' ? result.setUp : secretRefusalText(outcome);
            })
          }
        />
      )
    );
  }
  const onlyShows = run?.role === 'newcomer' && run.phase === 'showing' && !run.offered;
  return (
    <>
      <SettingsAction
        label={thisDevice.showCode}
        hint={approveHint(state)}
        disabled={busy}
        onPress={() =>
          void act(async () => {
            await startRun(() => controller.joining.join());
            return null;
          })
        }
      />
      {v2Switch && <SecretRecoverActions secret={secret} busy={busy && !onlyShows} act={act} />}
      {canLeave && leave(thisDevice.removeDisplaced)}
    </>
  );
}
