import { expect, test, vi } from 'vitest';
import type { Recording, RecordOptions } from '../../../platform/capture/camera';
import { createFakeClock } from '../../../platform/doubles/clock';
import { CaptureCamera } from './captureCamera';

const photo = new Blob(['photo'], { type: 'image/jpeg' });
const video = new Blob(['video'], { type: 'video/mp4' });

/** A `CaptureCamera` with a fake camera that the test controls. */
async function start({ microphone = { granted: true, askable: false }, inCall = false } = {}) {
  const clock = createFakeClock();
  let endVideo = () => {};
  let lose = () => {};
  const takePicture = vi.fn(async () => ({ picture: photo, w: 4, h: 3 }));
  const record = vi.fn(async (_: RecordOptions): Promise<Recording> => {
    const recorded = new Promise<Blob>((resolve) => {
      endVideo = () => resolve(video);
    });
    return { video: recorded, stop: endVideo, w: 9, h: 16 };
  });
  const close = vi.fn();
  const light = vi.fn();
  const openCamera = vi.fn(async () => ({
    takePicture,
    record,
    close,
    light,
    hasLight: true,
    stream: {} as MediaStream,
    onLost(listener: () => void) {
      lose = listener;
      return () => {};
    },
  }));
  const requestMicrophone = vi.fn(async () => {});
  const camera = new CaptureCamera({
    openCamera,
    clock,
    requestMicrophone,
    videoAllowed: () => true,
    call: () => ({ inCall, cameraOn: false }),
    microphone: () => microphone,
  });
  await camera.open();
  return {
    camera,
    clock,
    takePicture,
    record,
    close,
    light,
    openCamera,
    requestMicrophone,
    now: camera.store.get,
    endVideo: () => endVideo(),
    lose: () => lose(),
    async pressFor(ms: number) {
      camera.press();
      await clock.advance(ms);
    },
    async release() {
      camera.release();
      await clock.advance(0);
    },
  };
}

const IDLE = { shutter: { phase: 'idle' } };

test('a tap takes a photo, with a second try where the first one failed', async () => {
  const { camera, clock, takePicture, now, pressFor, release } = await start();
  takePicture.mockRejectedValueOnce(new Error('busy'));
  await pressFor(279);
  await release();
  await clock.advance(700);
  expect(now()).toMatchObject({ ...IDLE, capture: { isVideo: false, item: { file: photo, w: 4, h: 3 } } });

  camera.retake();
  takePicture.mockRejectedValue(new Error('broken'));
  await pressFor(10);
  await release();
  await clock.advance(700);
  const notice = 'Couldn’t take the photo. Try again.';
  expect(now()).toMatchObject({ ...IDLE, capture: null, notice });
});

test('a held button records until it is let go', async () => {
  const { record, now, pressFor, release } = await start();
  await pressFor(280);
  expect(now().shutter.phase).toBe('recording');
  expect(record.mock.lastCall?.[0]).toMatchObject({ sound: true, maxBytes: 67_108_864 });
  await pressFor(2000);
  await release();
  const item = { file: video, durationMs: 2000, w: 9, h: 16 };
  expect(now()).toMatchObject({ ...IDLE, capture: { isVideo: true, note: null, item } });
});

test('a recording that ends by itself says why, and one that is far too short is dropped', async () => {
  const { camera, clock, now, pressFor, release, endVideo } = await start();
  await pressFor(280 + 200);
  await release();
  expect(now()).toMatchObject({ ...IDLE, capture: null, notice: 'Hold the button to record a video.' });

  await pressFor(60_000);
  endVideo();
  await clock.advance(0);
  const note = 'Stopped at 64 MB — the most a phone can send.';
  expect(now()).toMatchObject({ ...IDLE, capture: { note } });

  camera.retake();
  await pressFor(1000);
  expect(camera.interrupt('The app was left.')).toBe(true);
  await clock.advance(0);
  expect(now()).toMatchObject({ ...IDLE, capture: { note: 'The app was left.' } });
  expect(camera.interrupt('Again.')).toBe(false);
});

test('releasing the button before the recording has begun makes no video and shows no notice', async () => {
  const { clock, record, now, pressFor, release } = await start();
  let begin: (recording: Recording) => void = () => {};
  record.mockReturnValueOnce(new Promise((resolve) => (begin = resolve)));
  await pressFor(280);
  await release();
  expect(now()).toMatchObject(IDLE);
  const stop = vi.fn();
  begin({ video: Promise.resolve(video), stop });
  await clock.advance(0);
  expect(stop).toHaveBeenCalled();
  expect(now()).toMatchObject({ ...IDLE, capture: null, notice: null });
});

test('the microphone is asked for only once it is needed, and not during a call, which uses it', async () => {
  const microphone = { granted: false, askable: true };
  const { record, requestMicrophone, now, pressFor } = await start({ microphone });
  await pressFor(280);
  expect(requestMicrophone).toHaveBeenCalledOnce();
  expect(now()).toMatchObject({ ...IDLE, notice: 'Now hold the button again to record.' });
  expect(record).not.toHaveBeenCalled();

  const calling = await start({ microphone, inCall: true });
  await calling.pressFor(280);
  expect(calling.record.mock.lastCall?.[0].sound).toBe(false);
});

test('results of a camera that was closed are dropped, and one that is taken away says so', async () => {
  const { camera, clock, close, lose, light, now, openCamera, pressFor, endVideo } = await start();
  camera.toggleFlash();
  expect(light).toHaveBeenLastCalledWith(true);
  await pressFor(1000);
  camera.close();
  expect(close).toHaveBeenCalledOnce();
  await camera.open();
  endVideo();
  await clock.advance(0);
  expect(now()).toMatchObject({ ...IDLE, capture: null, flashOn: true, live: { hasLight: true } });
  lose();
  await clock.advance(0);
  expect(now()).toMatchObject({ hasFailed: true, live: null });
  camera.flip();
  await clock.advance(0);
  expect(now()).toMatchObject({ hasFailed: false, live: { hasLight: true } });
  expect(openCamera.mock.lastCall).toEqual(['front']);
});

test('a recording that ends because the phone was turned says so', async () => {
  const { clock, record, now, pressFor } = await start();
  await pressFor(2000);
  record.mock.lastCall?.[0].onTurned?.();
  await clock.advance(0);
  const note = 'Recording stopped when the phone was turned.';
  expect(now()).toMatchObject({ ...IDLE, capture: { isVideo: true, note } });
});

test('a camera that is taken away while it records leaves the video', async () => {
  const { clock, lose, now, pressFor } = await start();
  await pressFor(2000);
  lose();
  await clock.advance(0);
  const capture = { isVideo: true, note: 'Recording stopped when the camera was taken away.' };
  expect(now()).toMatchObject({ ...IDLE, hasFailed: false, capture });
});
