import { expect, test, vi } from 'vitest';
import { pictures } from '../mediaFiles/pictures';
import { videos } from '../mediaFiles/videos';
import { mainBackCamera } from './backCamera';
import { openCamera } from './camera';

/** The recorder of the next recording, as soon as it starts. */
const nextRecorder = () =>
  new Promise<MediaRecorder>((found) => {
    const { start } = MediaRecorder.prototype;
    vi.spyOn(MediaRecorder.prototype, 'start').mockImplementationOnce(function (this: MediaRecorder, ms) {
      found(this);
      start.call(this, ms);
    });
  });
const nextPiece = (recorder: MediaRecorder) =>
  new Promise((come) => recorder.addEventListener('dataavailable', come, { once: true }));

/** Few if the picture is empty. */
const shades = async (picture: Blob) =>
  new Set(await (await pictures.draw(picture, { w: 16, h: 9 })).pixels()).size;

test('the camera takes a picture, and a video that can be looked at', async () => {
  const camera = await openCamera('back');
  const { picture, w, h } = await camera.takePicture();
  expect(picture.size).toBeGreaterThan(0);
  expect(Math.min(w, h)).toBeGreaterThan(0);
  // As in Firefox.
  vi.stubGlobal('ImageCapture', undefined);
  const frame = await camera.takePicture();
  vi.unstubAllGlobals();
  expect(frame).toMatchObject({ w, h });
  expect(await shades(frame.picture)).toBeGreaterThan(2);

  const onProgress = vi.fn();
  const recording = await camera.record({ sound: true, maxBytes: 64_000_000, onProgress });
  await expect.poll(() => onProgress.mock.lastCall?.[0] ?? 0).toBeGreaterThan(700);
  recording.stop();
  const video = await recording.video;
  const facts = await videos.look(video);
  expect(facts).toMatchObject({ w: recording.w, h: recording.h });
  // As when the browser doesn't have the picture yet.
  vi.spyOn(OffscreenCanvasRenderingContext2D.prototype, 'drawImage').mockImplementationOnce(() => {});
  expect(await shades(await videos.poster(video, { w: 16, h: 9 }))).toBeGreaterThan(2);
  camera.close();
  expect(camera.stream.getTracks().every((track) => track.readyState === 'ended')).toBe(true);
});

test('a recording ends by itself before it is too large, and when the camera closes', async () => {
  const camera = await openCamera('back');
  const full = await camera.record({ sound: false, maxBytes: 2_200_000 });
  expect((await full.video).size).toBeLessThan(2_200_000);
  const cut = await camera.record({ sound: true, maxBytes: 64_000_000 });
  camera.close();
  expect(await cut.video).toBeInstanceOf(Blob);
});

test('a recording ends when the phone is turned, and leaves out the picture that has another size', async () => {
  // Other tests would change the size of the browser's own camera.
  const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 240 });
  const drawing = setInterval(() => canvas.getContext('2d')!.fillRect(0, 0, 320, 320), 50);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValueOnce(canvas.captureStream());
  const camera = await openCamera('back');
  const starting = nextRecorder();
  const recording = await camera.record({ sound: false, maxBytes: 64_000_000 });
  const recorder = await starting;
  // The first one holds no picture yet.
  for (let pieces = 0; pieces < 3; pieces++) await nextPiece(recorder);
  Object.assign(canvas, { width: 240, height: 320 });
  // The phone tells of the turn before the recording takes another piece: a listener added here would run after it.
  const take = recorder.ondataavailable!;
  recorder.ondataavailable = (piece) => {
    screen.orientation.dispatchEvent(new Event('change'));
    take.call(recorder, piece);
  };
  const player = document.createElement('video');
  player.muted = true;
  player.src = URL.createObjectURL(await recording.video);
  clearInterval(drawing);
  camera.close();
  await player.play();
  await expect.poll(() => player.ended).toBe(true);
  expect([player.videoWidth, player.videoHeight, player.currentTime > 0.5]).toEqual([320, 240, true]);
});

test.each([
  // In the order in which Chromium lists the cameras of a phone.
  [
    [
      'camera2 1, facing front',
      'camera2 10, facing back',
      'camera2 2, facing back',
      'camera2 0, facing back',
    ],
    3,
  ],
  [['camera2 1, facing front', 'camera2 0, facing back'], undefined],
  [['', ''], undefined],
])('of the cameras %j, the main one on the back is number %s', async (labels, expected) => {
  const devices = labels.map((label, i) => ({ label, deviceId: String(i) }) as MediaDeviceInfo);
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValueOnce(devices);
  expect(await mainBackCamera()).toBe(expected?.toString());
});

test('a file that says it is a video and is none is refused', async () => {
  await expect(videos.look(new Blob(['hello'], { type: 'video/mp4' }))).rejects.toThrow();
});

test('a recording that ends in its first moment, as the phone is turned, gives no video', async () => {
  const camera = await openCamera('back');
  const starting = nextRecorder();
  const recording = await camera.record({ sound: false, maxBytes: 64_000_000 });
  await nextPiece(await starting);
  screen.orientation.dispatchEvent(new Event('change'));
  expect((await recording.video).size).toBe(0);
  camera.close();
});
