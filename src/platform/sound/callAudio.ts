import { log } from '../log';
import { audioRoute } from './audioRoute';

/** What is heard of a call besides the people in it, and where it is heard. */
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
  /** What the app rings with where the system has no ringer for it. */
  startRinging(): void;
  stopRinging(): void;
  /** Tells which devices there are, as the system names them: a JSON list in a text. */
  onDevices(listener: (list: unknown) => void): () => void;
}

interface Melody {
  readonly hz: readonly number[];
  readonly loudness: number;
  /** When the tones begin, in seconds from the start. */
  readonly tonesAt: readonly number[];
  readonly toneSec: number;
  /** Seconds until the melody begins again. */
  readonly roundSec: number;
}

const RINGBACK: Melody = { hz: [425], loudness: 0.12, tonesAt: [0], toneSec: 1, roundSec: 5 };
const RING: Melody = { hz: [440, 554], loudness: 0.3, tonesAt: [0, 0.6], toneSec: 0.4, roundSec: 3 };

/** How long a tone fades in and out: one that begins at once would click. */
const FADE_SEC = 0.02;

function oneRound(context: AudioContext, { hz, loudness, tonesAt, toneSec, roundSec }: Melody): AudioBuffer {
  const { sampleRate } = context;
  const buffer = context.createBuffer(1, roundSec * sampleRate, sampleRate);
  const samples = buffer.getChannelData(0);
  for (const beginSec of tonesAt) {
    const first = Math.round(beginSec * sampleRate);
    for (let i = 0; i < toneSec * sampleRate; i++) {
      const at = i / sampleRate;
      const fade = Math.min(1, at / FADE_SEC, (toneSec - at) / FADE_SEC);
      const tone = hz.reduce((sum, one) => sum + Math.sin(2 * Math.PI * one * at), 0) / hz.length;
      samples[first + i] = loudness * fade * tone;
    }
  }
  return buffer;
}

/** Plays a melody again and again; gives the function that ends it. */
function playAgainAndAgain(melody: Melody): () => void {
  // Browsers play nothing on a page that nobody has touched yet.
  const context = new AudioContext();
  const source = context.createBufferSource();
  source.buffer = oneRound(context, melody);
  source.loop = true;
  source.connect(context.destination);
  source.start();
  return () => {
    context.close().catch((error: unknown) => log.warn('[audio] a melody did not end', error));
  };
}

function createMelody(melody: Melody) {
  let end: (() => void) | null = null;
  audioRoute.onRestart(() => {
    if (!end) return;
    end();
    end = playAgainAndAgain(melody);
  });
  return {
    start(): void {
      if (typeof AudioContext !== 'undefined') end ??= playAgainAndAgain(melody);
    },
    stop(): void {
      end?.();
      end = null;
    },
  };
}

const ringback = createMelody(RINGBACK);
const ring = createMelody(RING);

export const callAudio: CallAudio = {
  canRoute: audioRoute.canChoose,
  start: audioRoute.start,
  stop: audioRoute.stop,
  forceSpeaker: audioRoute.useSpeaker,
  startRingback: ringback.start,
  stopRingback: ringback.stop,
  startRinging: ring.start,
  stopRinging: ring.stop,
  onDevices: audioRoute.onDevices,
};
