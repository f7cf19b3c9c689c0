// The pictures, videos and files that this device keeps: sent ones, received ones, and for a week those that were
// unsent, so that a report can still show them.
import type { Clock } from '../../platform/clock';
import { createListeners } from '../../platform/listeners';
import type { Folder } from '../../platform/storage/files';
import { Signal } from '../../state/signal';
import { DAY_MS } from '../../vocabulary/dates/calendar';
import {
  ALLOWED_MEDIA_EXTS,
  isValidMediaRef,
  MEDIA_ID_RE,
  maxStoreBytesFor,
  parseQuarantineFileName,
  quarantineDue,
  quarantineFileName,
  storeExtFor,
} from '../../vocabulary/files/mediaFiles';
import { remember } from '../../vocabulary/maps';
import type { LiveBucket, LocalMediaStore, MediaRef, StoreIntake } from '../types';
import { createDirectNames } from './directNames';
import { MAX_PIXELS, pixelsOf } from './pixels';

/** An unsent picture is refused for this long only: another message may show the same one. */
const IMAGE_REFUSED_MS = 15 * 60_000;
const MAX_UNSENT_IDS = 5000;
/** A few screens of pictures. */
const MAX_UNSTORED = 30;
/** More than any message holds. */
const MAX_UNSENT_AT_ONCE = 64;

const QUARANTINE = 'quarantine/';
const PARTIAL = 'partial/';
const RELAYED = 'files/';
/** This long after its last part, a direct transfer is hardly resumed any more, and what has come of it is deleted. */
const PARTIAL_LIFE_MS = DAY_MS;

/** The store will never accept this item, so that a retry is useless. */
export class StoreRefusal extends Error {
  override readonly name = 'StoreRefusal';
}

interface MediaStoreHosts {
  readonly media: () => Folder;
  readonly clock: Pick<Clock, 'now'>;
}

interface AccountMediaStore extends LocalMediaStore {
  /** Deletes all media of the account, also files that are still being written. */
  forget(): Promise<void>;
}

/** Null for an item with an invalid id or type. */
function fileNameOf(item: MediaRef): string | null {
  const ext = storeExtFor(item);
  return isValidMediaRef(item.mediaId, ext) ? `${item.mediaId}.${ext}` : null;
}

export function createMediaStore({ media, clock }: MediaStoreHosts): AccountMediaStore {
  const names = createDirectNames(media);
  const unsentListeners = createListeners<readonly string[]>();
  const partialListeners = createListeners<void>();
  /** When each item was unsent, by media id. */
  const unsent = new Map<string, number>();
  /** Downloaded pictures that the disk didn't take, as it was full, by path: they can be seen all the same. */
  const unstored = new Map<string, Blob>();
  const signal = new Signal();
  let life = 0;
  let opening: Promise<void> | null = null;

  const start = () => {
    opening ??= media()
      .ready.then(names.loaded)
      .then(() => signal.changed());
    return opening;
  };

  const locate = (item: MediaRef, bucket: LiveBucket): string | null => {
    const name = fileNameOf(item);
    if (!name) return null;
    const other = bucket === 'own' ? 'received' : 'own';
    const isHere = (path: string) => unstored.has(path) || media().stat(path);
    return [`${bucket}/${name}`, `${other}/${name}`].find(isHere) ?? null;
  };

  /** The file with the type that the sender gave it, which the disk doesn't know. */
  const open = async (path: string | null, { mime }: MediaRef): Promise<Blob | null> => {
    const found =
      path &&
      (await (unstored.get(path) ??
        media()
          .blob(path)
          .catch(() => null)));
    // The browser has deleted the file, so screens have to offer its download again.
    if (path && !found && !media().stat(path)) signal.changed();
    return found ? found.slice(0, found.size, mime) : null;
  };

  const remove = (path: string) => {
    unstored.delete(path);
    return media()
      .delete(path)
      .then(() => signal.changed())
      .catch(() => {});
  };

  const wasUnsent = ({ mediaId, kind }: MediaRef) => {
    const at = unsent.get(mediaId);
    return at !== undefined && (kind !== 'image' || clock.now() - at < IMAGE_REFUSED_MS);
  };

  function createIntake(): StoreIntake {
    const born = life;
    /** Writes a file, and deletes it again if the account signed out or the sender unsent the item meanwhile. */
    const keep = async (path: string, write: (path: string) => Promise<void>, check = () => {}) => {
      const checkAll = () => {
        if (life !== born) throw new StoreRefusal('media of another account');
        check();
      };
      checkAll();
      await write(path);
      try {
        checkAll();
      } catch (error) {
        await remove(path);
        throw error;
      }
      signal.changed();
    };
    const take = async (
      item: MediaRef,
      bucket: LiveBucket,
      contents: Blob,
      write: (path: string) => Promise<void>,
    ) => {
      const name = fileNameOf(item);
      if (!name) throw new StoreRefusal('invalid media id/mime');
      const isSizeFit = contents.size > 0 && contents.size <= maxStoreBytesFor(storeExtFor(item));
      const pixels = item.kind === 'image' && isSizeFit ? await pixelsOf(contents) : 0;
      if (!isSizeFit || pixels === null || pixels > MAX_PIXELS) {
        throw new StoreRefusal('media payload out of range');
      }
      await keep(`${bucket}/${name}`, write, () => {
        if (wasUnsent(item)) throw new StoreRefusal('media was unsent');
      });
    };
    return {
      put: (item, contents, bucket) => take(item, bucket, contents, (path) => media().write(path, contents)),
      async finalize(item, file, bucket) {
        const contents = await file.finish();
        await take(item, bucket, contents, (path) =>
          file.moveTo(path).catch(async (error) => {
            if (item.kind !== 'image') throw error;
            // Copied, as a large one lies in a temporary file, which is deleted next.
            remember(unstored, path, new Blob([await contents.arrayBuffer()]), MAX_UNSTORED);
          }),
        );
      },
      async receive(transferId, file) {
        if (!MEDIA_ID_RE.test(transferId)) throw new StoreRefusal('invalid transfer id');
        await keep(RELAYED + transferId, file.moveTo);
      },
      rememberName(mediaId, name) {
        if (life === born) names.remember(mediaId, name);
      },
    };
  }

  const countOf = (prefix: string) => {
    const found = media().names(prefix);
    return {
      count: found.length,
      bytes: found.reduce((sum, path) => sum + (media().stat(path)?.size ?? 0), 0),
    };
  };

  const clearPartials = async () => {
    await media()
      .deleteAll(PARTIAL)
      .catch(() => {});
    partialListeners.call();
  };

  return {
    get ready() {
      return start();
    },
    subscribe(listener) {
      // A subscriber shows what is stored, and must hear when the index has been read.
      start().catch(() => {});
      return signal.subscribe(listener);
    },
    intake: createIntake,
    hasLocal: (item, bucket) => locate(item, bucket) !== null,
    localFile: (item, bucket) => open(locate(item, bucket), item),
    async evidenceFile(item, bucket) {
      const live = await open(locate(item, bucket), item);
      if (live) return live;
      const kept = media()
        .names(QUARANTINE)
        .map((path) => ({ path, name: path.slice(QUARANTINE.length) }))
        .filter(({ name }) => !quarantineDue(name, clock.now()))
        .flatMap(({ path, name }) => ({ path, ...parseQuarantineFileName(name)! }))
        .filter(({ mediaId, ext }) => mediaId === item.mediaId && ext === storeExtFor(item))
        .sort((a, b) => b.unsentAt - a.unsentAt);
      return open(kept[0]?.path ?? null, item);
    },
    receivedFiles: {
      has: (transferId) => media().stat(RELAYED + transferId) !== null,
      file: (transferId) =>
        media()
          .blob(RELAYED + transferId)
          .catch(() => null),
      delete: (transferId) => remove(RELAYED + transferId),
      stats: () => countOf(RELAYED),
    },
    async holdsOnlyCopies() {
      await start().catch(() => {});
      const isOwn = (id: string) =>
        [...ALLOWED_MEDIA_EXTS].some((ext) => media().stat(`own/${id}.${ext}`) !== null);
      return names.ids().some(isOwn);
    },
    directNameOf: names.nameOf,
    forgetDirectNames: names.forget,
    async deleteOwnCopy(item) {
      const name = fileNameOf(item);
      if (name) await remove(`own/${name}`);
    },
    async deleteLocal(item) {
      const name = fileNameOf(item);
      if (name) await Promise.all([remove(`own/${name}`), remove(`received/${name}`)]);
    },
    async dropUnsent(mediaIds, keepQuarantine) {
      const batch = mediaIds.slice(0, MAX_UNSENT_AT_ONCE).filter((id) => MEDIA_ID_RE.test(id));
      const now = clock.now();
      for (const id of batch) remember(unsent, id, now, MAX_UNSENT_IDS);
      unsentListeners.call(batch);
      if (!keepQuarantine) names.forget(batch);
      // Without checking whether they exist: a file that is being written is in no index yet.
      const drop = async (id: string, ext: string) => {
        const received = `received/${id}.${ext}`;
        const quarantined = keepQuarantine ? quarantineFileName(id, ext, now) : undefined;
        const moved = quarantined
          ? media().move(received, QUARANTINE + quarantined)
          : Promise.reject(new Error('It is not kept'));
        await Promise.all([remove(`own/${id}.${ext}`), moved.catch(() => remove(received))]);
      };
      await Promise.all(batch.flatMap((id) => [...ALLOWED_MEDIA_EXTS].map((ext) => drop(id, ext))));
    },
    onUnsent: unsentListeners.add,
    async tidy() {
      const now = clock.now();
      await media().ready;
      // A direct transfer is kept in many files, and the first may be days old while the last still arrive.
      const transferOf = (path: string) => path.slice(0, path.lastIndexOf('/'));
      // A date far ahead is not recent either: the phone's clock was wrong when the part came.
      const isRecent = (path: string) =>
        Math.abs(now - (media().stat(path)?.modifiedAt ?? now)) <= PARTIAL_LIFE_MS;
      const recent = new Set(media().names(PARTIAL).filter(isRecent).map(transferOf));
      const isDue = (path: string) =>
        path.startsWith(PARTIAL)
          ? !recent.has(transferOf(path))
          : path.startsWith(QUARANTINE) && quarantineDue(path.slice(QUARANTINE.length), now);
      await Promise.all(media().names().filter(isDue).map(remove));
      try {
        // The person may have made room.
        for (const [path, contents] of unstored) {
          await media().write(path, contents);
          unstored.delete(path);
        }
      } catch {
        // The disk is still full.
      }
    },
    stats: () => ({ own: countOf('own/'), received: countOf('received/') }),
    async clear(bucket) {
      const cleared = countOf(`${bucket}/`);
      unstored.clear();
      if (bucket === 'received') await clearPartials();
      await media()
        .deleteAll(`${bucket}/`)
        .catch(() => {});
      signal.changed();
      return cleared;
    },
    directPartialName: (mediaId) => (MEDIA_ID_RE.test(mediaId) ? `${PARTIAL}${mediaId}.part` : null),
    onDirectPartialsCleared: partialListeners.add,
    async forget() {
      life++;
      unsent.clear();
      unstored.clear();
      names.clear();
      await media().deleteAll('');
      signal.changed();
      partialListeners.call();
    },
  };
}
