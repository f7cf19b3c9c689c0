// What screens do with the media of messages. The client stays the same object when a friend comes online or a setting
// changes, so that no screen begins its work anew.
import type { ServerFeatures } from '../../gateway/contracts';
import type { AppState } from '../../platform/appState';
import type { OpenOutcome } from '../../platform/storage/saveAndShare';
import type { Readable } from '../../state/store';
import type { SaveOutcome } from '../../vocabulary/files/handingOn';
import { type Attachment, autoDownloadAllowed, type MediaLoadOutcome } from '../../vocabulary/files/media';
import { isPlausibleMediaSize, mediaOriginFor } from '../../vocabulary/files/mediaFiles';
import type { Friend } from '../../vocabulary/people/people';
import type { AppPrefs } from '../../vocabulary/prefs';
import { type FetchHosts, fetchMedia } from '../fetch/fetchMedia';
import { Loads } from '../fetch/loads';
import { saveToDevice, showFile } from '../file/handOn';
import type { DirectOffer, LocalMediaStore, MediaSyncApi, Unsubscribe } from '../types';
import { mediaOffers } from './offers';

interface MediaClientHosts extends Omit<FetchHosts, 'sync' | 'store'> {
  readonly sync: FetchHosts['sync'] & Pick<MediaSyncApi, 'onReconnect'>;
  readonly store: FetchHosts['store'] &
    Pick<LocalMediaStore, 'subscribe' | 'localFile' | 'directNameOf' | 'onUnsent' | 'tidy'>;
  readonly features: () => ServerFeatures;
  readonly selfId: () => string | null;
  readonly friends: () => readonly Friend[];
  readonly prefs: () => Pick<AppPrefs, 'autoDownloadFromFriends'>;
  readonly appState: AppState;
}

export interface MediaClient {
  /**
   * Downloads an item into this device's store; callers for the same item share one download. `signal`: this caller no
   * longer needs the item, as when its tile has left the screen; a download that has begun goes on.
   */
  ensure(attachment: Attachment, senderId: string, signal?: AbortSignal): Promise<MediaLoadOutcome>;
  /** Ends a download for all its callers; it doesn't start again without a tap. */
  cancel(mediaId: string): void;
  /** Progress of the file downloads, from 0 to 1, by media id. */
  readonly progress: Readable<ReadonlyMap<string, number>>;
  /** Called when an item was stored on this device or deleted from it. */
  subscribe(listener: () => void): Unsubscribe;
  isLocal(attachment: Attachment, senderId: string): boolean;
  fileOf(attachment: Attachment, senderId: string): Promise<Blob | null>;
  /** Null when the item isn't on this device, or nothing can show it. */
  open(attachment: Attachment, senderId: string): Promise<OpenOutcome | null>;
  save(attachment: Attachment, senderId: string): Promise<SaveOutcome>;
  /** The name in the message, or the one that this device remembers for a Direct-only item. */
  nameOf(attachment: Attachment): string;
  /** Whether the item is downloaded without a tap. */
  loadsByItself(attachment: Pick<Attachment, 'mediaId' | 'kind' | 'bytes'>, senderId: string): boolean;
  /** Whether a Direct-only item is taken without a tap. */
  takesDirect(offer: DirectOffer): boolean;
  /** Whether a friend is online with a phone only: the app must be open there to hand over Direct-only items. */
  senderOnPhoneOnly(userId: string): boolean;
}

interface MediaClientEngine extends MediaClient {
  /** Whether a download is running, which a restart of the app would cut off. */
  isAtWork(): boolean;
  /** Ends all downloads of the account. */
  endAll(): void;
  dispose(): void;
}

export function createMediaClient(hosts: MediaClientHosts): MediaClientEngine {
  const { sync, store, features, selfId, friends, prefs, appState } = hosts;
  const loads = new Loads((attachment, bucket, options) => fetchMedia(attachment, bucket, hosts, options));
  /** Ids of items whose download the person cancelled: they aren't downloaded without a tap. */
  const cancelled = new Set<string>();
  const bucketOf = (senderId: string) => mediaOriginFor(senderId, selfId());
  const isSelf = (userId: string) => mediaOriginFor(userId, selfId()) === 'own';
  const isOn = () => mediaOffers(features()).canSend;
  const friendOf = (userId: string) => friends().find((friend) => friend.userId === userId);

  const tidy = () => void store.tidy();
  const ways: Unsubscribe[] = [
    store.onUnsent((mediaIds) => {
      for (const mediaId of mediaIds) loads.cancel(mediaId);
    }),
    sync.onReconnect(tidy),
    appState.onChange((phase) => {
      if (phase === 'active' && selfId()) tidy();
    }),
  ];

  const nameOf: MediaClient['nameOf'] = ({ name, mediaId }) => name || (store.directNameOf(mediaId) ?? '');
  const fileOf: MediaClient['fileOf'] = (attachment, senderId) =>
    store.localFile(attachment, bucketOf(senderId));

  const loadsByItself: MediaClient['loadsByItself'] = ({ mediaId, kind, bytes }, senderId) => {
    if (!isOn() || cancelled.has(mediaId)) return false;
    // A file or video comes without a tap only from another device of the same account.
    if (kind !== 'image') return isSelf(senderId) && isPlausibleMediaSize(bytes);
    const { autoDownloadFromFriends } = prefs();
    const isFriend = (userId: string) => friendOf(userId) !== undefined;
    return autoDownloadAllowed({ autoDownloadFromFriends, selfId: selfId(), senderId, isFriend });
  };

  return {
    async ensure(attachment, senderId, signal) {
      cancelled.delete(attachment.mediaId);
      return isOn() ? loads.ensure(attachment, bucketOf(senderId), signal) : { outcome: 'retry' };
    },
    cancel(mediaId) {
      cancelled.add(mediaId);
      loads.cancel(mediaId);
    },
    progress: loads.progress,
    subscribe: store.subscribe,
    isLocal: (attachment, senderId) => store.hasLocal(attachment, bucketOf(senderId)),
    fileOf,
    open: async (attachment, senderId) =>
      showFile(await fileOf(attachment, senderId), nameOf(attachment), attachment.mime),
    save: async (attachment, senderId) =>
      saveToDevice(await fileOf(attachment, senderId), nameOf(attachment), attachment.mime),
    nameOf,
    loadsByItself,
    takesDirect: (offer) =>
      (offer.kind === 'image' || offer.kind === 'video') && loadsByItself(offer, offer.senderId),
    senderOnPhoneOnly(userId) {
      const friend = friendOf(userId);
      return friend?.status === 'online' && friend.mobile === true;
    },
    isAtWork: () => loads.progress.get().size > 0,
    endAll() {
      cancelled.clear();
      loads.cancelAll();
    },
    dispose() {
      for (const leave of ways) leave();
      loads.cancelAll();
    },
  };
}
