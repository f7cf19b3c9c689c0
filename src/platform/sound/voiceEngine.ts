// No screen on the phone uses this yet: plays one voice note at a time.
import { log } from '../log';

export interface VoiceListener {
  /** `durationSec` is 0 or endless while nobody knows it. */
  time(positionSec: number, durationSec: number): void;
  ended(): void;
  error(): void;
}

/** Plays one sound at a time. */
export interface VoiceEngine {
  setListener(listener: VoiceListener): void;
  /** Takes the place of what was playing; resolves once it is heard. */
  play(source: Blob, positionSec: number, rate: number): Promise<void>;
  pause(): void;
  resume(): Promise<void>;
  seek(positionSec: number): void;
  setRate(rate: number): void;
  /** Ends the sound and releases its file. */
  stop(): void;
}

export function createVoiceEngine(): VoiceEngine {
  const audio = new Audio();
  let listener: VoiceListener | null = null;
  let address = '';
  const tell = () => listener?.time(audio.currentTime, audio.duration);
  audio.ontimeupdate = tell;
  audio.ondurationchange = tell;
  audio.onended = () => listener?.ended();
  audio.onerror = () => {
    if (!address) return;
    log.warn('[voice] the note can’t be played', audio.error?.message);
    listener?.error();
  };
  const stop = () => {
    audio.pause();
    audio.removeAttribute('src');
    URL.revokeObjectURL(address);
    address = '';
  };
  return {
    setListener(next) {
      listener = next;
    },
    async play(source, positionSec, rate) {
      stop();
      address = URL.createObjectURL(source);
      audio.src = address;
      // Loading a source resets both, so they are set after it.
      audio.defaultPlaybackRate = rate;
      audio.currentTime = positionSec;
      await audio.play();
    },
    pause: () => audio.pause(),
    resume: () => audio.play(),
    seek(positionSec) {
      audio.currentTime = positionSec;
    },
    setRate(rate) {
      audio.playbackRate = rate;
    },
    stop,
  };
}
