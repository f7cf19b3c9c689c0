import { afterEach, beforeEach, expect, test } from 'vitest';
import { createStore, patch, type Store } from '../../state/store';
import { type AppPrefs, DEFAULT_PREFS } from '../../vocabulary/prefs';
import { createAudioSession, headsetInDeviceList } from './audioSession';
import { BLUETOOTH_GRANTED_EVENT } from './microphone';
import { type CallState, NO_CALL } from './types';

let call: Store<CallState>;
let prefs: Store<AppPrefs>;
let did: string[];
let devices: (list: unknown) => void;
let grantBluetooth: () => void;
let audio: ReturnType<typeof createAudioSession>;
let stop: () => void;

beforeEach(() => {
  call = createStore(NO_CALL);
  prefs = createStore(DEFAULT_PREFS);
  did = [];
  const note = (what: string) => () => void did.push(what);
  audio = createAudioSession(call, {
    prefs,
    callAudio: {
      canRoute: true,
      start: note('start'),
      stop: note('stop'),
      startRinging() {},
      stopRinging() {},
      startRingback: note('ringback'),
      stopRingback: note('no ringback'),
      forceSpeaker: (on) => void did.push(on ? 'speaker' : 'free'),
      onDevices(listener) {
        devices = listener;
        return note('no devices');
      },
    },
    keepAwake: { activate: note('awake'), deactivate: note('asleep') },
    deviceEvents: {
      on(name, listener) {
        if (name === BLUETOOTH_GRANTED_EVENT) grantBluetooth = listener;
        return () => {};
      },
    },
  });
  stop = audio.start();
});
afterEach(() => stop());

const begin = (fields: Partial<CallState> = {}) => call.set({ ...NO_CALL, phase: 'active', ...fields });
const isOn = () => audio.api.get().speakerOn;
const HEADSET = '["EARPIECE","WIRED_HEADSET"]';

test('the sound of a call lasts as long as the call, and rings until it is answered', () => {
  begin({ phase: 'ringing-out' });
  grantBluetooth();
  begin();
  call.set(NO_CALL);
  expect(did).toEqual([
    ...['start', 'awake', 'free', 'ringback'],
    ...['stop', 'start', 'free', 'ringback'],
    'no ringback',
    ...['no devices', 'stop', 'asleep'],
  ]);
});

test.each([
  ['a picture moves it to the speaker once', () => {}, true],
  [
    'the person’s own choice stays',
    () => {
      audio.api.get().toggleSpeaker();
      audio.api.get().toggleSpeaker();
    },
    false,
  ],
  ['a headset keeps it', () => devices(HEADSET), false],
])('%s', (_, before, expected) => {
  begin();
  before();
  patch(call, { cameraOn: true });
  expect(isOn()).toBe(expected);
  if (expected) {
    audio.api.get().toggleSpeaker();
    patch(call, { cameraOn: false });
    patch(call, { cameraOn: true });
    expect(isOn()).toBe(false);
  }
});

test('a video call returns to the loudspeaker when the headset is gone', () => {
  patch(prefs, { speakerByDefault: true });
  begin({ cameraOn: true });
  devices(HEADSET);
  expect(isOn()).toBe(false);
  devices('["SPEAKER_PHONE"]');
  expect(isOn()).toBe(true);
});

test.each([
  ['["BLUETOOTH"]', true],
  ['["SPEAKER_PHONE"]', false],
  ['{', false],
  [null, false],
])('the list of devices %s has a headset: %s', (list, expected) =>
  expect(headsetInDeviceList(list)).toBe(expected),
);
