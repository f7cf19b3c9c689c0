// The media of a conversation as a device stores them, with a server that has none.
import { createMediaClient } from '../../../media/client/mediaClient';
import { mediaOffers } from '../../../media/client/offers';
import { RunningSends } from '../../../media/send/runningSends';
import { SentRetentions } from '../../../media/send/sentRetentions';
import { createMediaStore } from '../../../media/store/mediaStore';
import type { DirectView, MediaHistoryPage, MediaSyncApi } from '../../../media/types';
import { createFakeAppState } from '../../../platform/doubles/appState';
import { createMemoryFolder } from '../../../platform/doubles/files';
import { createFakeSecureStore } from '../../../platform/doubles/secureStore';
import { createListeners } from '../../../platform/listeners';
import type { Folder } from '../../../platform/storage/files';
import { createStore } from '../../../state/store';
import type { Attachment, MediaUnavailableReason } from '../../../vocabulary/files/media';
import { DEFAULT_MEDIA_RETENTION, type RetentionPick } from '../../../vocabulary/files/retention';
import type { Friend } from '../../../vocabulary/people/people';
import type { ConversationMedia } from '../conversation';

const FEATURES = {
  mediaAttachments: true,
  mediaTiers: true,
  mediaRerequest: true,
  forwardMedia: true,
  unifiedFiles: true,
  videoAttachments: true,
  mediaDirect: true,
};

export const sampleAttachment = (mediaId: string, more: Partial<Attachment> = {}): Attachment => ({
  mediaId,
  kind: 'image',
  mime: 'image/webp',
  name: `${mediaId}.webp`,
  bytes: 2048,
  sha256: '',
  ...more,
});

const silent = () => () => {};

export function sampleMedia(folder: Folder = createMemoryFolder()) {
  const clock = { now: Date.now };
  const store = createMediaStore({ media: () => folder, clock });
  /** Why the server doesn't have an item, by media id. */
  const reasons = new Map<string, MediaUnavailableReason>();
  const directViews = new Map<string, DirectView>();
  const directListeners = createListeners<string>();
  const deletions = createListeners<string>();
  const wanted: string[] = [];
  const history: MediaHistoryPage[] = [];
  const sync: MediaSyncApi = {
    requestUpload: async () => ({ ok: false, reason: 'offline' }),
    prepareChannelEpoch: async () => null,
    requestUrl: async (mediaId) => ({ ok: false, reason: reasons.get(mediaId) ?? 'expired' }),
    requestMediaHistory: async () => history.shift() ?? null,
    onDeleted: deletions.add,
    onKeysArrived: silent,
    requestUsage: async () => null,
    removeServerCopy: async () => null,
    onUsage: silent,
    requestMedia: async () => 'waiting',
    onRequestState: silent,
    onReconnect: silent,
    reportBadReserve() {},
  };
  const client = createMediaClient({
    sync,
    store,
    io: { receiveFile: () => Promise.reject(new Error('The server holds nothing')) },
    features: () => FEATURES,
    selfId: () => 'me',
    friends: () => [{ userId: 'noor', status: 'online', mobile: true } as Friend],
    prefs: () => ({ autoDownloadFromFriends: true }),
    appState: createFakeAppState(),
  });
  const media: ConversationMedia = {
    client,
    store,
    sync,
    direct: {
      watchDirect: silent,
      wantDirect: (mediaId) => void wanted.push(mediaId),
      directView: (mediaId) => directViews.get(mediaId) ?? NOTHING_KNOWN,
      onDirect: directListeners.add,
      setDirectAutoAccept() {},
    },
    retention: createStore<RetentionPick>(DEFAULT_MEDIA_RETENTION),
    retentions: new SentRetentions(createFakeSecureStore()),
    sends: new RunningSends(),
    // Nothing is sent from here.
    sending: {} as ConversationMedia['sending'],
    offers: () => mediaOffers(FEATURES),
  };
  return {
    media,
    store,
    reasons,
    wanted,
    history,
    deletions,
    setDirect(mediaId: string, view: DirectView) {
      directViews.set(mediaId, view);
      directListeners.call(mediaId);
    },
  };
}

const NOTHING_KNOWN: DirectView = { progress: null };
