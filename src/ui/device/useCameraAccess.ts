import { useCallback, useEffect, useState } from 'react';
import { type CameraFault, cameraFault, openCamera } from '../../platform/capture/camera';
import { type PermissionStanding, permissions } from '../../platform/permissions';

export type CameraAccess = PermissionStanding | CameraFault;

/** Whether the camera can be used. Whoever opens it has to call `fail` if that doesn't work after all. */
export function useCameraAccess() {
  const [access, setAccess] = useState<CameraAccess>('unknown');
  useEffect(() => permissions.follow('CAMERA', setAccess), []);
  const fail = useCallback(async (error: unknown) => setAccess(await cameraFault(error)), []);
  /** Opens the camera for a moment, which makes the browser ask for permission if it hasn't been decided. */
  const request = useCallback(async () => {
    try {
      (await openCamera('back')).close();
      setAccess('granted');
    } catch (error) {
      await fail(error);
    }
  }, [fail]);
  return { access, request, fail };
}
