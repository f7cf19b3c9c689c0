import { useCallback, useEffect, useState } from 'react';
import { type DevicePermission, type PermissionStanding, permissions } from '../../platform/permissions';

const AFTER_ASKING = { granted: 'granted', denied: 'askable', never_ask_again: 'blocked' } as const;

/** Whether the app may use a part of the device. Follows changes made in the system's settings. */
export function useDevicePermission(name: Exclude<DevicePermission, 'BLUETOOTH_CONNECT'>) {
  const [permission, setPermission] = useState<PermissionStanding>('unknown');
  useEffect(() => permissions.follow(name, setPermission), [name]);
  const request = useCallback(
    async () => setPermission(AFTER_ASKING[await permissions.request(name)]),
    [name],
  );
  return { permission, request };
}
