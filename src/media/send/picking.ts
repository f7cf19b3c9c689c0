import { log } from '../../platform/log';
import type { Size } from '../../platform/mediaFiles/pictures';
import type { Videos } from '../../platform/mediaFiles/videos';
import type { ShrinkVideo } from '../../platform/mediaFiles/videoTranscoder';
import { copyPicked, type Pickers, type PickRequest } from '../../platform/storage/pickers';
import { MAX_MEDIA_ATTACHMENTS_PER_MSG } from '../../vocabulary/files/media';
import { isVideoMime, normalizeFileMime, safeFileName } from '../../vocabulary/files/mediaFiles';
import { newId } from '../../vocabulary/ids';
import type { TransferHolds } from '../service/transferHolds';
import type { PreparedFile, PreparedMedia, PreparedPicks } from '../types';
import { canShrinkToFit, compressVideo, shrunkSize } from './compressVideo';
import {
  isTooBig,
  isVideoPick,
  type Picked,
  type PickPlaceholder,
  placeholdersFor,
  typeOfPick,
} from './picks';
import { type ImageHosts, prepareImage } from './prepareImage';
import { thumbnailHash, thumbnailSize } from './thumbnailHash';
import { withoutPlace } from './videoPlace';

export interface PickingHosts extends ImageHosts {
  readonly pickers: Pickers;
  readonly videos: Videos;
  readonly shrinkVideo: ShrinkVideo | null;
  readonly holds: Pick<TransferHolds, 'hold'>;
  /** Which media the server accepts; called at the moment of use. */
  readonly takes: () => { readonly videos: boolean; readonly files: boolean };
}

type OnPlaceholders = (placeholders: readonly PickPlaceholder[]) => void;

/** Lets the person pick media and files, and prepares them for sending. */
export interface Picking {
  /** Pictures, and videos where the server accepts them. `onPlaceholders` is called once, before they are prepared. */
  pickMedia(room: number, onPlaceholders?: OnPlaceholders): Promise<PreparedPicks>;
  pickFiles(room: number, onPlaceholders?: OnPlaceholders): Promise<PreparedPicks>;
  /** For a picture or video that the camera has just taken. */
  prepare(picks: readonly Picked[]): Promise<PreparedPicks>;
}

/** What became of one pick: ready, left out, or too large. */
type Outcome = PreparedMedia | 'dropped' | { readonly tooBig: string };

interface VideoLook extends Size {
  readonly durationMs?: number;
}

export function createPicking(hosts: PickingHosts): Picking {
  const { pickers, pictures, videos, io, shrinkVideo, holds, takes } = hosts;

  const look = async ({ file, durationMs }: Picked): Promise<VideoLook | null> => {
    try {
      const { w, h, durationMs: found } = await videos.look(file);
      return { w, h, durationMs: found ?? durationMs };
    } catch {
      // The video can be sent all the same: other devices may play what this one doesn't.
      return null;
    }
  };

  const posterHash = (file: Blob, size: Size) =>
    thumbnailHash(async () => pictures.draw(await videos.poster(file, size), size));

  /** `looks`: size and length of a file that is sent as a video, null when unknown; undefined for any other file. */
  const asFile = async (
    file: Blob,
    name: string,
    mime: string,
    looks: VideoLook | null | undefined,
  ): Promise<PreparedFile> => ({
    kind: 'file',
    id: newId(),
    name,
    mime,
    file,
    bytes: file.size,
    sha256: await io.hashFile(file),
    ...(looks !== undefined && {
      video: looks ? { ...looks, blurhash: await posterHash(file, thumbnailSize(looks)) } : {},
    }),
  });

  const prepareVideo = async (pick: Picked): Promise<Outcome> => {
    const mime = normalizeFileMime(typeOfPick(pick));
    const allowed = takes();
    const goesAsVideo = allowed.videos && isVideoMime(mime);
    if (!goesAsVideo && !allowed.files) return 'dropped';
    const name = pick.name ? safeFileName(pick.name) : `video.${mime === 'video/webm' ? 'webm' : 'mp4'}`;
    const seen = await look(pick);
    if (!isTooBig(pick)) {
      return asFile(await withoutPlace(pick.file), name, mime, goesAsVideo ? seen : undefined);
    }

    // Shrinking can take minutes, in which the phone must not sleep.
    const release = holds.hold('send');
    const small = await compressVideo(
      { file: pick.file, size: seen ?? undefined, durationMs: seen?.durationMs },
      shrinkVideo,
    ).finally(release);
    if (!small) return { tooBig: name };
    const smallName = safeFileName(`${name.replace(/\.[^.]*$/, '')}.mp4`);
    const smallSeen = seen && { ...seen, ...shrunkSize(seen) };
    return asFile(small, smallName, 'video/mp4', allowed.videos ? smallSeen : undefined);
  };

  const prepareMedia = async (pick: Picked): Promise<Outcome> =>
    isVideoPick(pick) ? prepareVideo(pick) : ((await prepareImage(pick, { pictures, io })) ?? 'dropped');

  const prepareDocument = async (pick: Picked): Promise<Outcome> => {
    const name = safeFileName(pick.name);
    if (isTooBig(pick)) return { tooBig: name };
    const mime = normalizeFileMime(typeOfPick(pick));
    const goesAsVideo = takes().videos && isVideoMime(mime);
    return asFile(pick.file, name, mime, goesAsVideo ? await look(pick) : undefined);
  };

  /** One after another, so that only one large picture is in memory at a time. */
  const prepareEach = async (
    picks: readonly (Picked | Promise<Picked>)[],
    prepareOne: (pick: Picked) => Promise<Outcome>,
  ): Promise<PreparedPicks> => {
    const prepared: PreparedMedia[] = [];
    const tooBig: { name: string }[] = [];
    let dropped = 0;
    for (const next of picks) {
      const pick = await next;
      const outcome = await (pick.file.size > 0 ? prepareOne(pick) : 'dropped');
      if (outcome === 'dropped') dropped++;
      else if ('tooBig' in outcome) tooBig.push({ name: outcome.tooBig });
      else prepared.push(outcome);
    }
    return { prepared, dropped, tooBig };
  };

  const orDropped =
    (prepareOne: (pick: Picked) => Promise<Outcome>) =>
    (pick: Picked): Promise<Outcome> =>
      prepareOne(pick).catch((error: unknown) => {
        log.warn('[media] could not prepare what was picked', error);
        return 'dropped';
      });

  /** The limit is applied here, because the system's dialog has none. */
  const pickUpTo = async (room: number, what: PickRequest['what']) => {
    const limit = Math.max(0, Math.min(room, MAX_MEDIA_ATTACHMENTS_PER_MSG));
    try {
      const files = limit > 0 ? await pickers.pick({ what, multiple: limit > 1 }) : [];
      const picks = files.map((file): Picked => ({ file, name: file.name }));
      return { picks: picks.slice(0, limit), over: Math.max(0, picks.length - limit) };
    } catch (error) {
      log.warn('[media] could not open the picker', error);
      return { picks: [], over: 0 };
    }
  };

  const willShrink = ({ durationMs }: Picked) => shrinkVideo !== null && canShrinkToFit(durationMs);

  const run = async (
    room: number,
    what: PickRequest['what'],
    onPlaceholders: OnPlaceholders | undefined,
    prepareOne: (pick: Picked) => Promise<Outcome>,
  ): Promise<PreparedPicks> => {
    const { picks, over } = await pickUpTo(room, what);
    const placeholders = placeholdersFor(picks, { media: what !== 'files', willShrink });
    // Copied all at once: the last one may not wait until those before it are prepared. What is too large isn't read.
    const copies = picks.map(async (pick, index) =>
      placeholders[index]?.tooBig ? pick : { ...pick, file: await copyPicked(pick.file) },
    );
    if (picks.length > 0) onPlaceholders?.(placeholders);
    return { ...(await prepareEach(copies, orDropped(prepareOne))), over };
  };

  return {
    pickMedia: (room, onPlaceholders) =>
      run(room, takes().videos ? 'pictures and videos' : 'pictures', onPlaceholders, prepareMedia),
    pickFiles: (room, onPlaceholders) => run(room, 'files', onPlaceholders, prepareDocument),
    prepare: (picks) => prepareEach(picks, orDropped(prepareMedia)),
  };
}
