import { log } from './log';

/** The sound of a running call, as far as the system leaves it to the app. */
export interface CallAudio {
  /** Whether the app can choose the loudspeaker. */
  readonly canRoute: boolean;
  start(): void;
  stop(): void;
  /** False leaves the choice to the system: the earpiece, or a headset. */
  forceSpeaker(on: boolean): void;
  /** What a caller hears until somebody answers. */
  startRingback(): void;
  stopRingback(): void;
  /** Tells which devices there are, as the system names them: a JSON list in a text. */
  onDevices(listener: (list: unknown) => void): () => void;
}

const TONE_HZ = 425;
const TONE_SEC = 1;
const ROUND_SEC = 5;
const LOUDNESS = 0.12;
/** A tone that begins at once would click. */
const FADE_SEC = 0.02;

let ringback: AudioContext | null = null;

/** One tone and the silence after it. */
function ringbackRound(context: AudioContext): AudioBuffer {
  const { sampleRate } = context;
  const buffer = context.createBuffer(1, ROUND_SEC * sampleRate, sampleRate);
  const samples = buffer.getChannelData(0);
  for (let i = 0; i < TONE_SEC * sampleRate; i++) {
    const at = i / sampleRate;
    const fade = Math.min(1, at / FADE_SEC, (TONE_SEC - at) / FADE_SEC);
    samples[i] = LOUDNESS * fade * Math.sin(2 * Math.PI * TONE_HZ * at);
  }
  return buffer;
}

/** A page is heard where the system wants it. */
export const callAudio: CallAudio = {
  canRoute: false,
  start() {},
  stop() {},
  forceSpeaker() {},
  startRingback() {
    if (ringback || typeof AudioContext === 'undefined') return;
    ringback = new AudioContext();
    const source = ringback.createBufferSource();
    source.buffer = ringbackRound(ringback);
    source.loop = true;
    source.connect(ringback.destination);
    source.start();
  },
  stopRingback() {
    ringback?.close().catch((error: unknown) => log.warn('[audio] the ringback did not end', error));
    ringback = null;
  },
  onDevices: () => () => {},
};
