import { certifiedView } from '../../../secretchat/sync/syncState';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { SettingsChip } from '../../controls/settings/SettingsChip';
import { SettingsItemRow } from '../../controls/settings/SettingsItemRow';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { Icon } from '../../Icon';
import { deviceIcon } from '../../settings/devices/DeviceRow';
import { colors, iconSize } from '../../theme';
import { type VerifiedDevice, verifiedDevices } from '../linking/runText';
import { changesKeys, removalMessage, shutOut } from '../outcomes';
import { ask } from '../questions';
import type { SecretPart } from './parts';

const { devices: TEXT, result } = secretPaneText;

/** The devices that may read the secret chats, each with a way to take it off. */
export function SecretDevices({ secret: { state, controller }, act }: SecretPart) {
  const own = certifiedView(state.vault);
  if (!own) return null;

  const remove = async (device: VerifiedDevice) => {
    const { sdId, label } = device;
    const way = await ask(TEXT.askTitle(label), changesKeys(state) ? TEXT.askBodyV2 : TEXT.askBody, [
      { text: 'Cancel', style: 'cancel', answer: null },
      { text: TEXT.justRemove, answer: 'removed' },
      { text: TEXT.lost, style: 'destructive', answer: 'lost' },
    ]);
    if (!way) return;
    await act(async () => {
      if (way === 'lost') {
        const { outcome, done } = await shutOut(controller, device);
        return removalMessage(outcome, [sdId], done, changesKeys(state) ? own.aikPub : undefined);
      }
      const outcome = await controller.ownDevices.remove(sdId);
      return removalMessage(outcome, [sdId], result.removed(label, false));
    });
  };

  return (
    <SettingsSection title={TEXT.title}>
      {verifiedDevices(state).map((device) => (
        <SettingsItemRow
          key={device.sdId}
          lead={
            <Icon
              name={deviceIcon(device)}
              size={iconSize.sm}
              color={device.online ? colors.success : colors.textFaint}
            />
          }
          title={device.label}
          badge={device.sdId === own.sdId && <SettingsChip tone="accent">{TEXT.thisDevice}</SettingsChip>}
          sub={device.online ? TEXT.online : TEXT.offline}
          action={
            device.sdId === own.sdId
              ? undefined
              : { label: TEXT.remove, tone: 'danger', onPress: () => void remove(device) }
          }
        />
      ))}
    </SettingsSection>
  );
}
