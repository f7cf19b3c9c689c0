import { expect, test } from 'vitest';
import { createNewDevices } from './newDevices';

test('a device that signed in while the connection was broken is reported once, and none of the first list', () => {
  const told: unknown[] = [];
  const devices = createNewDevices({
    send: () => true,
    onNotice: (notice) => told.push('label' in notice && notice.label),
  });
  const connect = (...labels: readonly string[]) => {
    devices.onAuthOk({ features: { deviceKeys: true } } as never);
    list(...labels);
  };
  const list = (...labels: readonly string[]) =>
    devices.onList({
      sessions: labels.map((label) => ({ id: label, label, platform: 'android', mediaKeysAt: 1 })),
    } as never);
  connect('Old');
  devices.onAdded({ label: 'Live' });
  list('Old', 'Live');
  connect('Old', 'Live', 'Meanwhile');
  list('Old', 'Live', 'Meanwhile');
  connect('Live', 'Meanwhile');
  expect(told).toEqual(['Live', 'Meanwhile']);
  devices.reset();
  connect('Of somebody else');
  expect(told).toHaveLength(2);
});
