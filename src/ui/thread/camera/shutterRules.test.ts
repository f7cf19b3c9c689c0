import { expect, test } from 'vitest';
import {
  cameraBlock,
  capturedPhoto,
  capturedVideo,
  formatClock,
  type ShutterEvent,
  type ShutterState,
  shutterStep,
  videoSound,
} from './shutterRules';

const events = {
  press: { type: 'press' },
  hold: { type: 'hold' },
  release: { type: 'release' },
  started: { type: 'recording-started', at: 5 },
  background: { type: 'background' },
  cancel: { type: 'cancel' },
  done: { type: 'done' },
} satisfies Record<string, ShutterEvent>;

const stops = 'stopping stop-recording';
/** By phase: the events that change something, each with the next phase and the effect. */
const TABLE: Readonly<Record<ShutterState['phase'], Partial<Record<keyof typeof events, string>>>> = {
  idle: { press: 'pressing', started: stops },
  pressing: {
    hold: 'arming arm-video',
    release: 'photo take-photo',
    started: stops,
    background: 'idle',
    cancel: 'idle',
    done: 'idle',
  },
  arming: {
    release: 'idle abort-arming',
    started: 'recording',
    background: 'idle abort-arming',
    cancel: 'idle abort-arming',
    done: 'idle',
  },
  recording: { release: stops, started: stops, background: stops, cancel: stops, done: 'idle' },
  stopping: { started: stops, done: 'idle' },
  photo: { started: stops, done: 'idle' },
};

test.each(Object.keys(TABLE) as ShutterState['phase'][])('the shutter while %s', (phase) => {
  const state: ShutterState = phase === 'recording' ? { phase, startedAt: 1 } : { phase };
  const leadsTo: Record<string, string> = {};
  for (const [name, event] of Object.entries(events)) {
    const { state: next, effect } = shutterStep(state, event, true);
    if (next.phase !== phase || effect) leadsTo[name] = [next.phase, effect].filter(Boolean).join(' ');
    else if (name !== 'done') expect(next).toBe(state);
  }
  expect(leadsTo).toEqual(TABLE[phase]);
});

test('where videos can’t be sent, a long press takes a photo, too', () => {
  const pressing = { phase: 'pressing' } as const;
  expect(shutterStep(pressing, events.hold, false)).toEqual({ state: pressing });
});

test('a call that uses the camera matters more than its permission, and during a call videos have no sound', () => {
  expect(cameraBlock('blocked', { cameraOn: true })).toBe('call');
  expect(cameraBlock('blocked', { cameraOn: false })).toBe('settings');
  expect([videoSound(true, true), videoSound(false, true), videoSound(false, false)]).toMatchObject([
    { mute: true, note: expect.stringContaining('in a call') },
    { mute: false, note: null },
    { mute: true, note: expect.stringContaining('microphone is off') },
  ]);
});

test('photos and videos are named after their time, and videos have their length', () => {
  const at = new Date(2024, 2, 5, 7, 8, 9, 600).getTime();
  expect(capturedPhoto(new Blob([], { type: 'image/jpeg' }), at).name).toBe('photo-20240305-070809.jpg');
  expect(capturedVideo(new Blob([], { type: 'video/webm' }), -3, at)).toMatchObject({
    name: 'video-20240305-070809.webm',
    durationMs: 0,
  });
  const clocks = [-5, 59_999, 65_000, 600_000, 3_600_000, 3_723_000].map(formatClock);
  expect(clocks).toEqual(['0:00', '0:59', '1:05', '10:00', '1:00:00', '1:02:03']);
});
