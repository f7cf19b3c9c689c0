import { browserDevice } from '../../../platform/device';
import type { DeviceSession } from '../../../vocabulary/people/people';
import { SettingsChip } from '../../controls/settings/SettingsChip';
import { SettingsItemRow } from '../../controls/settings/SettingsItemRow';
import { Icon, type IconName } from '../../Icon';
import { colors, iconSize } from '../../theme';

interface DeviceRowProps {
  readonly session: DeviceSession;
  readonly sub: string;
  /** The device is being signed out. */
  readonly ending: boolean;
  readonly onEnd: () => void;
}

export function deviceIcon({ label, platform }: Pick<DeviceSession, 'label' | 'platform'>): IconName {
  const kind = browserDevice(label);
  if (kind === 'computer' || platform === 'desktop') return 'monitor';
  return kind || platform === 'android' ? 'smartphone' : 'helpCircle';
}

export const DeviceRow = ({ session, sub, ending, onEnd }: DeviceRowProps) => (
  <SettingsItemRow
    lead={
      <Icon
        name={deviceIcon(session)}
        size={iconSize.sm}
        color={session.online ? colors.success : colors.textFaint}
      />
    }
    title={session.label}
    badge={session.current && <SettingsChip tone="accent">This device</SettingsChip>}
    sub={sub}
    action={session.current ? undefined : { label: 'Sign out', tone: 'danger', busy: ending, onPress: onEnd }}
  />
);
