import { useCallback, useEffect, useState } from 'react';
import { type CameraFault, cameraFault, openCamera } from '../../platform/camera';
import { type PermissionStanding, permissions } from '../../platform/permissions';

export type CameraAccess = PermissionStanding | CameraFault;

/** Whether the camera can be had. Whoever opens it tells by `fail` when it can't after all. */
export function useCameraAccess() {
  const [access, setAccess] = useState<CameraAccess>('unknown');
  useEffect(() => permissions.follow('CAMERA', setAccess), []);
  const fail = useCallback(async (error: unknown) => setAccess(await cameraFault(error)), []);
  /** Tries the camera, which has the browser ask where that is still open. */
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
