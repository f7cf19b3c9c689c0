import type { DeviceEvents } from '../../platform/deviceEvents';
import type { KeepAwake } from '../../platform/screen/keepAwake';
import type { CallAudio } from '../../platform/sound/callAudio';
import { apiOf, createStore, patch, type Readable } from '../../state/store';
import type { AppPrefs } from '../../vocabulary/prefs';
import { buildCallTiles } from '../callTiles';
import { BLUETOOTH_GRANTED_EVENT } from './microphone';
import type { AudioSession, CallState } from './types';

interface SpeakerInputs {
  /** The call shows somebody else's video or this phone's camera. */
  readonly video: boolean;
  readonly speakerOn: boolean;
  /** The person has pressed the speaker button during this call. */
  readonly userRouted: boolean;
  readonly alreadyMoved: boolean;
  readonly headset: boolean;
}

const shouldMoveToSpeaker = (sound: SpeakerInputs): boolean =>
  sound.video && !sound.speakerOn && !sound.userRouted && !sound.alreadyMoved && !sound.headset;

const HEADSETS: readonly unknown[] = ['WIRED_HEADSET', 'BLUETOOTH'];

export function headsetInDeviceList(list: unknown): boolean {
  if (typeof list !== 'string') return false;
  try {
    const devices: unknown = JSON.parse(list);
    return Array.isArray(devices) && devices.some((device) => HEADSETS.includes(device));
  } catch {
    return false;
  }
}

const showsVideo = ({ cameraOn, participants }: CallState): boolean =>
  cameraOn || buildCallTiles(participants.values()).some(({ stream }) => stream !== null);

export interface AudioHosts {
  readonly callAudio: CallAudio;
  readonly keepAwake: KeepAwake;
  readonly deviceEvents: Pick<DeviceEvents, 'on'>;
  readonly prefs: Readable<AppPrefs>;
}

const AWAKE_TAG = 'call';
const UNTOUCHED = { userRouted: false, alreadyMoved: false, headset: false };

/** Decides where the sound of a call is played, and keeps the screen on during it. */
export function createAudioSession(call: Readable<CallState>, hosts: AudioHosts) {
  const { callAudio: audio, keepAwake, deviceEvents, prefs } = hosts;
  const store = createStore({ speakerOn: false });
  let flags = UNTOUCHED;
  let endSpan: (() => void) | null = null;
  let rings = false;
  let video = false;

  const setSpeaker = (speakerOn: boolean) => {
    patch(store, { speakerOn });
    audio.forceSpeaker(speakerOn);
  };

  const moveForVideo = () => {
    if (!shouldMoveToSpeaker({ ...flags, video, ...store.get() })) return;
    flags = { ...flags, alreadyMoved: true };
    setSpeaker(true);
  };

  const followDevices = (list: unknown) => {
    const before = flags.headset;
    const headset = headsetInDeviceList(list);
    flags = { ...flags, headset };
    if (headset && !before && flags.alreadyMoved && !flags.userRouted) {
      flags = { ...flags, alreadyMoved: false };
      setSpeaker(false);
    } else if (!headset && before) moveForVideo();
  };

  /** Starts the audio again to find a headset for which the permission was only just given. */
  const beginAgain = () => {
    audio.stop();
    audio.start();
    audio.forceSpeaker(store.get().speakerOn);
    if (rings) audio.startRingback();
  };

  const begin = () => {
    const { speakerByDefault } = prefs.get();
    flags = { ...UNTOUCHED, alreadyMoved: speakerByDefault };
    const ends = [audio.onDevices(followDevices), deviceEvents.on(BLUETOOTH_GRANTED_EVENT, beginAgain)];
    audio.start();
    keepAwake.activate(AWAKE_TAG);
    setSpeaker(speakerByDefault);
    return () => {
      for (const end of ends) end();
      audio.stop();
      keepAwake.deactivate(AWAKE_TAG);
    };
  };

  const follow = () => {
    const now = call.get();
    const inCall = now.phase !== 'idle';
    if (inCall) endSpan ??= begin();
    else {
      endSpan?.();
      endSpan = null;
    }
    const ringsNow = now.phase === 'ringing-out';
    if (ringsNow !== rings) {
      rings = ringsNow;
      if (rings) audio.startRingback();
      else audio.stopRingback();
    }
    const videoNow = inCall && showsVideo(now);
    if (videoNow === video) return;
    video = videoNow;
    moveForVideo();
  };

  const actions = {
    canChoose: audio.canRoute,
    toggleSpeaker() {
      flags = { ...flags, userRouted: true };
      setSpeaker(!store.get().speakerOn);
    },
  };
  const api: Readable<AudioSession> = apiOf(store, actions, store.get);

  return {
    api,
    /** Returns the function that ends it, to be called after the call has ended. */
    start(): () => void {
      const leave = call.subscribe(follow);
      follow();
      return leave;
    },
  };
}
