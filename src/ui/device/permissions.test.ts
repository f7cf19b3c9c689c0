import { expect, test } from 'vitest';
import type { PermissionAnswer } from '../../platform/permissions';
import { ANDROID_CAMERA, createPermissionRequests, type PermissionSources } from './permissions';

function phone(answer: PermissionAnswer) {
  const held = new Set<string>();
  const sources: PermissionSources = {
    permissions: {
      check: async (name) => held.has(name),
      request: async (name) => {
        if (answer === 'granted') held.add(name);
        return answer;
      },
    },
    notifications: { permission: () => 'denied', requestPermission: async () => 'denied' },
  };
  return createPermissionRequests(sources);
}

test("a check never answers 'denied', a request does", async () => {
  const requests = phone('never_ask_again');
  expect([await requests.requestCamera(), await requests.checkAndroidPermission(ANDROID_CAMERA)]).toEqual([
    'denied',
    'unknown',
  ]);
  expect([
    await requests.requestNotifications(),
    await requests.checkNotifications(),
    await requests.notificationsBlocked(),
  ]).toEqual(['denied', 'unknown', true]);
});

test('if the system fails, permissions are unknown and notifications not blocked', async () => {
  const fail = () => {
    throw new Error('no service');
  };
  const requests = createPermissionRequests({
    permissions: { check: fail, request: fail },
    notifications: { permission: fail, requestPermission: fail },
  });
  expect([
    await requests.requestNotifications(),
    await requests.notificationsBlocked(),
    await requests.requestMicrophone(),
  ]).toEqual(['unknown', false, 'unknown']);
});
