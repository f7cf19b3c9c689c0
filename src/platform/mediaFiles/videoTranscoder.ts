import type { Size } from './pictures';

interface ShrinkJob {
  readonly video: Blob;
  /** Bits of picture a second. */
  readonly bitsPerSecond: number;
  /** By default the video's own size. */
  readonly size?: Size;
}

/** Gives an MP4; rejects when it can't read the video or write one. */
export type ShrinkVideo = (job: ShrinkJob) => Promise<Blob>;

async function shrink({ video, bitsPerSecond, size }: ShrinkJob): Promise<Blob> {
  // Loaded only when needed: the library is large, and few people need it.
  const { BlobSource, Conversion, Input, MATROSKA, MP4, Mp4OutputFormat, Output, QTFF, StreamTarget, WEBM } =
    await import('mediabunny');
  // The pieces are kept as Blobs, so that the page never holds the whole video in memory.
  const pieces: Blob[] = [];
  const target = new StreamTarget(
    new WritableStream({ write: ({ data }) => void pieces.push(new Blob([data])) }),
    { chunked: true, chunkSize: 1_048_576 },
  );
  const conversion = await Conversion.init({
    input: new Input({ source: new BlobSource(video), formats: [MP4, QTFF, MATROSKA, WEBM] }),
    output: new Output({ format: new Mp4OutputFormat({ fastStart: 'fragmented' }), target }),
    tracks: 'primary',
    video: {
      ...(size && { width: size.w, height: size.h, fit: 'fill' }),
      codec: 'avc',
      bitrate: bitsPerSecond,
    },
    // Leaves out where and with what the video was taken: that is nobody's business.
    tags: {},
    showWarnings: false,
  });
  // A video that lacks its sound or its picture is no smaller copy.
  if (!conversion.isValid || conversion.discardedTracks.length > 0) {
    throw new Error('The video can’t be made smaller here');
  }
  await conversion.execute();
  return new Blob(pieces, { type: 'video/mp4' });
}

/** Null where there is no encoder, as on plain http. */
export const shrinkVideo: ShrinkVideo | null = typeof VideoEncoder === 'undefined' ? null : shrink;
