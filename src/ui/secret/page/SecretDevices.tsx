import { certifiedView } from '../../../secretchat/sync/syncState';
import { secretHistoryText } from '../../../secretchat/texts/history';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { SettingsChip } from '../../controls/settings/SettingsChip';
import { SettingsItemRow } from '../../controls/settings/SettingsItemRow';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { Icon } from '../../Icon';
import { deviceIcon } from '../../settings/devices/DeviceRow';
import { colors, iconSize } from '../../theme';
import { type VerifiedDevice, verifiedDevices } from '../linking/runText';
import { removalMessage } from '../outcomes';
import { ask } from '../questions';
import type { SecretPart } from './parts';

const { devices: TEXT, result } = secretPaneText;
const { lost } = secretHistoryText;

/** The devices that may read the secret chats, each with a way to take it off. */
export function SecretDevices({ secret: { state, controller }, act }: SecretPart) {
  const own = certifiedView(state.vault);
  if (!own) return null;
  const changesKeys = state.v2Switch && own.v2 === true;

  const remove = async ({ sdId, label }: VerifiedDevice) => {
    const way = await ask(TEXT.askTitle(label), changesKeys ? TEXT.askBodyV2 : TEXT.askBody, [
      { text: 'Cancel', style: 'cancel', answer: null },
      { text: TEXT.justRemove, answer: 'removed' },
      { text: TEXT.lost, style: 'destructive', answer: 'lost' },
    ]);
    if (!way) return;
    await act(async () => {
      if (way === 'lost' && changesKeys) {
        const outcome = await controller.ownDevices.lostOrStolen([sdId]);
        return removalMessage(outcome, [sdId], lost.result);
      }
      const outcome = await controller.ownDevices.remove(sdId);
      return removalMessage(outcome, [sdId], result.removed(label, way === 'lost'));
    });
  };

  return (
    <SettingsSection title={TEXT.title}>
      {verifiedDevices(state).map((device) => (
        <SettingsItemRow
          key={device.sdId}
          lead={
            <Icon
              name={deviceIcon(device.platform)}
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
