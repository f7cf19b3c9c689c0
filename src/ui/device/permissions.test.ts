import { expect, test } from 'vitest';
import type { PermissionAnswer } from '../../platform/permissions';
import { ANDROID_CAMERA, createPermissionRequests, type PermissionSources } from './permissions';

function phone(answer: PermissionAnswer, { api = 34, allowed = 'denied' as 'granted' | 'denied' } = {}) {
  const asked: string[] = [];
  const held = new Set<string>();
  const sources: PermissionSources = {
    permissions: {
      check: async (name) => held.has(name),
      request: async (name) => {
        asked.push(name);
        if (answer === 'granted') held.add(name);
        return answer;
      },
    },
    notifications: { permission: () => allowed, requestPermission: async () => allowed },
    device: { androidApiLevel: () => api },
  };
  return { asked, requests: createPermissionRequests(sources) };
}

test('Bluetooth is asked for where the system wants it, and told as new once', async () => {
  const old = phone('granted', { api: 30 });
  expect([await old.requests.requestBluetoothForCalls(), old.asked]).toEqual(['granted', []]);
  const { requests, asked } = phone('granted');
  expect([await requests.requestBluetoothForCalls(), await requests.requestBluetoothForCalls()]).toEqual([
    'granted-now',
    'granted',
  ]);
  expect(asked).toEqual(['BLUETOOTH_CONNECT']);
});

test('a check never says denied, a request does', async () => {
  const { requests } = phone('never_ask_again');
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

test('a failing system leaves everything open', async () => {
  const fail = () => {
    throw new Error('no service');
  };
  const requests = createPermissionRequests({
    permissions: { check: fail, request: fail },
    notifications: { permission: fail, requestPermission: fail },
    device: { androidApiLevel: () => 34 },
  });
  expect([
    await requests.requestNotifications(),
    await requests.notificationsBlocked(),
    await requests.requestMicrophone(),
    await requests.requestBluetoothForCalls(),
  ]).toEqual(['unknown', false, 'unknown', 'denied']);
});
