import { expect, test } from 'vitest';
import {
  cleanDirectName,
  type DirectTileOptions,
  directDeliveryLine,
  directLineSpoken,
  directTileCopy,
} from './directTile';
import { etaEstimator, formatEta } from './eta';

const ann = { senderName: 'Ann', self: false, senderOnPhoneOnly: false };

test('an interrupted transfer tells how much was received and when it continues', () => {
  const cases: [DirectTileOptions, string][] = [
    [
      { failReason: 'left', pausedAt: 0.456 },
      'Ann left Rozerivu — paused at 45%, continues when they’re back',
    ],
    [{ failReason: 'left', failOwn: true }, 'Your other device went offline — continues when it’s back'],
    [{ retryAt: 12500, now: 10000, pausedAt: 0.001 }, 'Couldn’t receive — paused at 1%, retrying in 3 s'],
    [{ retryAt: 9000, now: 10000 }, 'Couldn’t receive — retrying…'],
    [{ pausedAt: 0 }, 'Couldn’t receive — retrying shortly'],
  ];
  for (const [options, label] of cases) {
    expect(directTileCopy('sending', ann, undefined, true, options)).toMatchObject({ label, action: 'want' });
  }
  expect(directTileCopy('sending', ann, 0.3, true).label).toBe('Receiving 30%');
});

test('a tile names the sender, or the person’s own other device', () => {
  const self = { ...ann, self: true };
  expect(directTileCopy('waiting', { ...ann, senderName: '' }).label).toBe(
    'Waiting for the sender to be online',
  );
  expect(directTileCopy('waiting', self).label).toBe('Waiting for your other device');
  expect(directTileCopy('deleted', self).label).toBe('Deleted');
  const sending = directTileCopy('sending', self, 1, false, { eta: 7 });
  expect(sending.label).toBe('Receiving 99% · 10 s left');
  expect(sending.a11y('a.png')).toBe('a.png, receiving, 99 percent, 10 s left');
  expect(directTileCopy('phone-too-large', ann).label).toBe('Over 256 MB — open it on your computer');
});

test('the sender sees who has received an attachment, and the progress of a running transfer', () => {
  const line = (delivered: boolean[], isGroup: boolean, ...sending: (number | undefined)[]) =>
    directDeliveryLine(
      delivered.map((has, i) => ({ userId: `u${i}`, delivered: has })),
      () => '',
      isGroup,
      ...sending,
    );
  expect(line([true], true, 0.5)).toBe('Delivered to everyone');
  expect(line([false], true)).toBe('Waiting for everyone');
  expect(line([true, false], false)).toBe('Delivered to 1 of 2');
  expect(line([false], false, undefined, undefined, 0.999)).toBe('Waiting for them — paused at 99%');
  expect(line([], false)).toBeUndefined();
  const running = line([false], false, 0.5, 90)!;
  expect(running).toBe('Sending 50% · 2 min left');
  expect(directLineSpoken(running)).toBe('Sending');
  expect(directLineSpoken('Delivered')).toBe('Delivered');
});

test('the time left is rounded up in steps', () => {
  const cases: [number, string][] = [
    [-3, 'a few seconds left'],
    [5, '5 s left'],
    [59, '60 s left'],
    [60, '1 min left'],
    [3600, '1 h left'],
    [3601, '1 h 1 min left'],
    [7199, '2 h left'],
  ];
  for (const [seconds, text] of cases) expect(formatEta(seconds)).toBe(text);
});

test('the estimate settles for two seconds and never counts backwards', () => {
  const estimate = etaEstimator(1000);
  expect([estimate(0, 0), estimate(0.1, 1000)]).toEqual([undefined, undefined]);
  expect(estimate(0.2, 2000)).toBeCloseTo(8);
  expect(estimate(0.1, 3000)).toBeCloseTo(900 / 70);
  const stuck = etaEstimator(1000);
  expect([stuck(0.5, 0), stuck(0.5, 5000)]).toEqual([undefined, undefined]);
});

test('a received name is cleaned or dropped', () => {
  expect([7, '', '  '].map(cleanDirectName)).toEqual([undefined, undefined, undefined]);
  expect(cleanDirectName('../a')).toBe('.._a');
});
