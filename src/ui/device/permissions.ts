// Checks or requests the device's permissions. The promises never reject.
import { type Notifications, notifications } from '../../platform/notifications/notifications';
import { type DevicePermission, type Permissions, permissions } from '../../platform/permissions';

export type PermissionResult = 'granted' | 'denied' | 'unknown';

export const ANDROID_MIC: DevicePermission = 'RECORD_AUDIO';
export const ANDROID_CAMERA: DevicePermission = 'CAMERA';

export type PermissionSources = {
  readonly permissions: Pick<Permissions, 'check' | 'request'>;
  readonly notifications: Pick<Notifications, 'permission' | 'requestPermission'>;
};

async function answerOr<T>(otherwise: T, ask: () => T | Promise<T>): Promise<T> {
  try {
    return await ask();
  } catch {
    return otherwise;
  }
}

export function createPermissionRequests({ permissions, notifications }: PermissionSources) {
  const request = (name: DevicePermission) =>
    answerOr<PermissionResult>('unknown', async () =>
      (await permissions.request(name)) === 'granted' ? 'granted' : 'denied',
    );
  return {
    requestNotifications: () =>
      answerOr<PermissionResult>('unknown', async () => {
        const state = await notifications.requestPermission();
        if (state === 'unavailable') return 'unknown';
        return state === 'granted' ? 'granted' : 'denied';
      }),
    checkNotifications: () =>
      answerOr<'granted' | 'unknown'>('unknown', () =>
        notifications.permission() === 'granted' ? 'granted' : 'unknown',
      ),
    /** False if the device has no notifications at all: nobody could unblock them. */
    notificationsBlocked: () =>
      answerOr(false, () => !['granted', 'unavailable'].includes(notifications.permission())),
    requestMicrophone: () => request(ANDROID_MIC),
    requestCamera: () => request(ANDROID_CAMERA),
    checkAndroidPermission: (name: DevicePermission) =>
      answerOr<'granted' | 'unknown'>('unknown', async () =>
        (await permissions.check(name)) ? 'granted' : 'unknown',
      ),
  };
}

export const {
  requestNotifications,
  checkNotifications,
  notificationsBlocked,
  requestMicrophone,
  requestCamera,
  checkAndroidPermission,
} = createPermissionRequests({ permissions, notifications });
