import type { Size } from './pictures';

interface VideoFacts extends Size {
  /** Null for one that doesn't say, such as a live recording. */
  readonly durationMs: number | null;
}

export interface Videos {
  /** What the browser finds in the file; rejects when it can't play it. */
  look(video: Blob): Promise<VideoFacts>;
  /** A picture from near its beginning. */
  poster(video: Blob, size: Size): Promise<Blob>;
}

/** How long to wait for a player: a damaged file may keep it waiting for ever. */
const PATIENCE_MS = 10_000;
/** The poster is taken a little after the start, since many videos begin with a black picture. */
const POSTER_AT_S = 0.5;

async function withPlayer<T>(video: Blob, use: (player: Player) => Promise<T>): Promise<T> {
  const element = document.createElement('video');
  element.muted = true;
  element.preload = 'auto';
  const address = URL.createObjectURL(video);
  const ending = new AbortController();
  const { signal } = ending;
  const failure = new Promise<never>((_, reject) => {
    const fail = () => reject(new Error('The video can’t be read here'));
    element.addEventListener('error', fail, { signal });
    const timer = setTimeout(fail, PATIENCE_MS);
    signal.addEventListener('abort', () => clearTimeout(timer));
  });
  const happened = (event: string) =>
    new Promise((resolve) => element.addEventListener(event, resolve, { once: true, signal }));
  try {
    const ready = happened('loadedmetadata');
    element.src = address;
    return await Promise.race([failure, ready.then(() => use({ element, happened }))]);
  } finally {
    ending.abort();
    element.removeAttribute('src');
    element.load();
    URL.revokeObjectURL(address);
  }
}

interface Player {
  readonly element: HTMLVideoElement;
  happened(event: string): Promise<unknown>;
}

export const videos: Videos = {
  look: (video) =>
    withPlayer(video, async ({ element }) => ({
      w: element.videoWidth,
      h: element.videoHeight,
      durationMs: Number.isFinite(element.duration) ? Math.round(element.duration * 1000) : null,
    })),
  poster: (video, { w, h }) =>
    withPlayer(video, async ({ element, happened }) => {
      const shown = happened('seeked');
      element.currentTime = Math.min(POSTER_AT_S, element.duration / 2);
      await shown;
      const canvas = new OffscreenCanvas(w, h);
      const pen = canvas.getContext('2d')!;
      // The browser says "seeked" now and then a moment before it has the picture, and then draws nothing.
      for (let tries = 0; tries < 50; tries++) {
        pen.drawImage(element, 0, 0, w, h);
        if (pen.getImageData(0, 0, w, h).data.some(Boolean)) break;
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
      return canvas.convertToBlob();
    }),
};
