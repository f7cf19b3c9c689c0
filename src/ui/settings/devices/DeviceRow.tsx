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

export function deviceIcon(platform: string): IconName {
  if (platform === 'android') return 'smartphone';
  return platform === 'desktop' ? 'monitor' : 'helpCircle';
}

export const DeviceRow = ({ session, sub, ending, onEnd }: DeviceRowProps) => (
  <SettingsItemRow
    lead={
      <Icon
        name={deviceIcon(session.platform)}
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
