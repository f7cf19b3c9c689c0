import { expect, test, vi } from 'vitest';
import { createFakeMedia } from '../../platform/doubles/mediaStreams';
import type { DevicePermission } from '../../platform/permissions';
import { BLUETOOTH_GRANTED_EVENT, CallMicrophone } from './microphone';

test.each([
  ['an old system', { api: 30, held: [], phase: 'active' }, [], 0],
  ['a newer one', { api: 31, held: [], phase: 'active' }, ['BLUETOOTH_CONNECT'], 1],
  ['one that has been asked', { api: 31, held: ['BLUETOOTH_CONNECT'], phase: 'active' }, [], 0],
  ['an app that nobody sees', { api: 31, held: [], phase: 'background' }, [], 0],
] as const)('on %s Bluetooth is asked for where it helps', async (_, { api, held, phase }, asked, news) => {
  const requests: DevicePermission[] = [];
  const emit = vi.fn();
  const onTrack = vi.fn();
  const microphone = new CallMicrophone(
    {
      mediaStreams: createFakeMedia(),
      permissions: {
        check: async (name) => held.some((one) => one === name),
        async request(name) {
          requests.push(name);
          return 'granted';
        },
      },
      device: { androidApiLevel: () => api },
      deviceEvents: { emit },
      appState: { current: () => phase },
    },
    { isOn: () => true, onGranted() {}, onTrack, onMissing() {} },
  );
  await microphone.open();
  expect([requests, emit.mock.calls, microphone.isLive]).toEqual([
    ['RECORD_AUDIO', ...asked],
    Array(news).fill([BLUETOOTH_GRANTED_EVENT]),
    true,
  ]);
  expect(onTrack).toHaveBeenCalledOnce();
  microphone.close();
});
