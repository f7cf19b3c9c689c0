// Cameras and microphones that can be told apart at the other end of a connection: each shows one colour or sounds
// one tone, known by its number.
import type { MediaTrack, MediaTracks } from '../capture/mediaStreams';

const SIGNS = 15;
const FRAME_MS = 100;
const WIDTH = 192;
const hueOf = (sign: number) => (sign * 360) / SIGNS;
const toneOf = (sign: number) => 400 + sign * 200;

function createCanvas(size: number): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = size;
  return canvas.getContext('2d', { willReadFrequently: true })!;
}

export function showSign(sign: number): MediaTrack {
  const context = createCanvas(WIDTH);
  let frame = 0;
  const draw = () => {
    context.fillStyle = `hsl(${hueOf(sign)} 100% ${50 + (frame++ % 2)}%)`;
    context.fillRect(0, 0, WIDTH, WIDTH);
    if (track.readyState === 'ended') clearInterval(timer);
  };
  const track = context.canvas.captureStream().getVideoTracks()[0]!;
  const timer = setInterval(draw, FRAME_MS);
  draw();
  return track as MediaTrack;
}

let audio: AudioContext | null = null;
const audioContext = () => {
  audio ??= new AudioContext();
  return audio;
};

export function soundSign(sign: number): MediaTrack {
  const context = audioContext();
  const tone = new OscillatorNode(context, { frequency: toneOf(sign) });
  const out = context.createMediaStreamDestination();
  tone.connect(out);
  tone.start();
  return out.stream.getAudioTracks()[0] as MediaTrack;
}

/** Watches and listens to a stream. Each answer is a sign, or null as long as nothing has come. */
export interface Watcher {
  see(): number | null;
  hear(): number | null;
  stop(): void;
}

function nearest(value: number, of: (sign: number) => number, reach: number): number | null {
  for (let sign = 0; sign < SIGNS; sign++) {
    if (Math.abs(((value - of(sign) + 540) % 360) - 180) < reach) return sign;
  }
  return null;
}

function hue([r = 0, g = 0, b = 0]: ArrayLike<number> & Iterable<number>): number | null {
  const [most, least] = [Math.max(r, g, b), Math.min(r, g, b)];
  const span = most - least;
  if (span < 50) return null;
  if (most === r) return (60 * (g - b)) / span;
  return most === g ? 120 + (60 * (b - r)) / span : 240 + (60 * (r - g)) / span;
}

export function watch(stream: MediaTracks): Watcher {
  const video = document.createElement('video');
  video.muted = true;
  video.srcObject = stream as MediaStream;
  video.play().catch(() => {});
  const picture = createCanvas(1);
  const analyser = new AnalyserNode(audioContext(), { fftSize: 2048 });
  const source =
    stream.getAudioTracks().length > 0 ? audioContext().createMediaStreamSource(stream as MediaStream) : null;
  source?.connect(analyser);
  return {
    see() {
      if (video.videoWidth === 0) return null;
      picture.drawImage(video, 0, 0, 1, 1);
      const seen = hue(picture.getImageData(0, 0, 1, 1).data);
      return seen === null ? null : nearest(seen, hueOf, 180 / SIGNS);
    },
    hear() {
      const levels = new Uint8Array(analyser.frequencyBinCount);
      analyser.getByteFrequencyData(levels);
      const loudest = Math.max(...levels);
      if (loudest < 100) return null;
      const hertz = (levels.indexOf(loudest) * analyser.context.sampleRate) / analyser.fftSize;
      return Math.max(0, Math.round((hertz - toneOf(0)) / 200));
    },
    stop() {
      source?.disconnect();
      video.srcObject = null;
    },
  };
}
