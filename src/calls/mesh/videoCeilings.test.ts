import { expect, test } from 'vitest';
import type { TrackSender } from '../../platform/network/webrtc';
import {
  applyVideoEncoding,
  baseVideoCeiling,
  MOBILE_CAMERA_CEILING_BPS as CAMERA,
  computeVideoEncoding,
} from './videoCeilings';

const hd = { h: 1080, fps: 30 };

test.each([
  [0, 1_200_000, 1],
  [1, 1_200_000, 1],
  [2, 600_000, 1.5],
  [3, 400_000, 2],
  [5, 240_000, 2],
  [9, 200_000, 2],
])('a camera shares its bandwidth among %i others', (peerCount, maxBitrate, scaleResolutionDownBy) => {
  const camera = { isScreen: false, peerCount, cameraCeilingBps: CAMERA };
  expect(computeVideoEncoding({ ...camera, screenDims: null })).toEqual({
    maxBitrate,
    scaleResolutionDownBy,
  });
  expect(computeVideoEncoding({ ...camera, screenDims: hd })).toEqual({
    maxBitrate,
    scaleResolutionDownBy: 2,
  });
});

test('a camera without a ceiling of its own has one only beside a shared screen', () => {
  const camera = { isScreen: false, peerCount: 2 };
  expect(computeVideoEncoding({ ...camera, screenDims: null }).maxBitrate).toBeUndefined();
  expect(computeVideoEncoding({ ...camera, screenDims: hd }).maxBitrate).toBe(750_000);
  const wide = { ...camera, cameraCeilingBps: 4_000_000 };
  expect(computeVideoEncoding({ ...wide, screenDims: hd }).maxBitrate).toBe(750_000);
});

test.each([
  [720, 30, 2_500_000],
  [721, 30, 4_000_000],
  [1080, 15, 4_000_000],
  [1080, 0, 4_000_000],
  [1080, 60, 8_000_000],
  [1440, 60, 10_000_000],
  [2161, 30, 10_000_000],
])('a screen of %i lines at %i frames a second may take %i', (h, fps, ceiling) => {
  expect(baseVideoCeiling({ h, fps })).toBe(ceiling);
});

test('a shared screen stays sharp, and readable for many', () => {
  const screen = { isScreen: true, screenDims: hd };
  expect(computeVideoEncoding({ ...screen, peerCount: 4 })).toEqual({
    maxBitrate: 1_000_000,
    scaleResolutionDownBy: 1,
    degradationPreference: 'maintain-resolution',
  });
  expect(computeVideoEncoding({ ...screen, peerCount: 8 }).maxBitrate).toBe(600_000);
});

test('a sender gets the computed limits, and one that refuses them keeps its own', async () => {
  let held: object = { transactionId: '1', encodings: [] };
  const sender = {
    getParameters: () => held,
    setParameters: async (parameters: object) => {
      held = parameters;
    },
  } as unknown as TrackSender;
  await applyVideoEncoding(sender, { maxBitrate: 5, scaleResolutionDownBy: 2 });
  expect(held).toEqual({ transactionId: '1', encodings: [{ maxBitrate: 5, scaleResolutionDownBy: 2 }] });
  await applyVideoEncoding(sender, { scaleResolutionDownBy: 1 });
  expect(held).toEqual({ transactionId: '1', encodings: [{ scaleResolutionDownBy: 1 }] });
  const broken = { ...sender, setParameters: () => Promise.reject(new Error('No')) };
  await expect(applyVideoEncoding(broken, { scaleResolutionDownBy: 1 })).resolves.toBeUndefined();
});
