import type { MediaKeyNotice } from '../../e2e/mediaKeys/keyNotices';
import type { Send } from '../../gateway/line/sentFrames';
import { createSynchroniser, type Handlers } from '../../gateway/synchroniser';
import type { Clock } from '../../platform/clock';
import { createListeners } from '../../platform/listeners';
import { unsentKeepsQuarantine } from '../../vocabulary/files/mediaFiles';
import type { mediaSends } from '../sends';
import type { DeviceKeyHost, EvidenceHost, MediaHolder, MediaSyncApi } from '../types';
import { createDeviceKeys } from './deviceKeys';
import { createLazyChannelKeys } from './lazyChannelKeys';
import { type MediaFrames, mediaFrames } from './mediaFrames';
import { createMediaQuestions } from './mediaQuestions';
import { createMediaUrls } from './mediaUrls';
import { createNewDevices } from './newDevices';
import { createReportEvidence } from './reportEvidence';
import { createReserveHolder } from './reserveHolder';

export interface MediaSyncOptions {
  readonly send: Send<typeof mediaSends>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly clock: Clock;
  readonly selfId: () => string | null;
  readonly deviceKeys: DeviceKeyHost;
  readonly holder: MediaHolder;
  readonly evidence: EvidenceHost;
  /**
   * Called when messages with media were deleted. The device's copies are deleted too, or kept for a while as evidence
   * for a report.
   */
  readonly onMediaUnsent: (mediaIds: readonly string[], keepQuarantine: boolean) => void;
  readonly onMediaKeyNotice?: (notice: MediaKeyNotice) => void;
}

type Deleted = MediaFrames['dm-deleted' | 'group-deleted' | 'channel-deleted'];

/** Handles all frames about pictures, videos and files in messages. */
export function createMediaSync(options: MediaSyncOptions) {
  const { send, awaitLive, clock, selfId } = options;
  const line = { send, awaitLive, clock };
  const keyListeners = createListeners<readonly string[] | null>();
  const reconnectListeners = createListeners<void>();
  const deletedListeners = createListeners<string>();
  /** Ids of the bad copies reported on this connection; each is reported once. */
  const badReserves = new Set<string>();

  const deviceKeys = createDeviceKeys({
    send,
    clock,
    host: options.deviceKeys,
    onNotice: (notice) => options.onMediaKeyNotice?.(notice),
    onReady: () => keyListeners.call(null),
  });
  const newDevices = createNewDevices({
    send,
    onNotice: (notice) => options.onMediaKeyNotice?.(notice),
  });
  const hasKey = () => deviceKeys.hasKey;
  const channelKeys = createLazyChannelKeys({ ...line, deviceKeys });
  const urls = createMediaUrls({ ...line, deviceKeys, channelKeys });
  const questions = createMediaQuestions({ ...line, hasKey });
  const reserves = createReserveHolder({
    ...line,
    holder: options.holder,
    selfId,
    hasKey,
    connection: () => deviceKeys.connection,
    prepareChannelEpoch: channelKeys.prepare,
  });
  const evidence = createReportEvidence({
    ...line,
    host: options.evidence,
    selfId,
    requestUrl: urls.request,
  });

  const api: MediaSyncApi = {
    ...questions.actions,
    requestUrl: urls.request,
    prepareChannelEpoch: channelKeys.prepare,
    onDeleted: deletedListeners.add,
    onKeysArrived: keyListeners.add,
    onReconnect: reconnectListeners.add,
    reportBadReserve(mediaId) {
      if (badReserves.has(mediaId)) return;
      badReserves.add(mediaId);
      send({ type: 'media-reserve-bad', mediaId });
    },
  };

  const unsent = (scope: 'dm' | 'group' | 'community') => (frame: Deleted) => {
    const { mediaIds = [], ...deleted } = frame;
    if (mediaIds.length === 0) return;
    options.onMediaUnsent(mediaIds, unsentKeepsQuarantine({ scope, ...deleted }, selfId()));
    deletedListeners.call(frame.messageId);
  };

  const handlers: Handlers<typeof mediaFrames> = {
    'auth-ok'(frame) {
      deviceKeys.onAuthOk(frame);
      newDevices.onAuthOk(frame);
      channelKeys.onAuthOk();
      reserves.onAuthOk();
      evidence.onAuthOk();
      questions.onAuthOk();
      badReserves.clear();
      reconnectListeners.call();
      keyListeners.call(null);
    },
    'dm-deleted': unsent('dm'),
    'group-deleted': unsent('group'),
    'channel-deleted': unsent('community'),

    'media-upload-grant': questions.onGrant,
    'media-upload-refused': questions.onRefused,
    'media-usage': questions.onUsage,
    'media-history': questions.onHistory,
    'media-request-state': questions.onState,
    'media-url': (frame) => void urls.onUrl(frame),
    'media-unavailable': urls.onUnavailable,

    'device-key-registered': deviceKeys.onRegistered,
    'device-key-added': newDevices.onAdded,
    sessions: newDevices.onList,
    'media-key-needed': ({ items }) =>
      void deviceKeys.answerNeeds('media-key-wrap', items, deviceKeys.rewrap),
    'media-key': ({ mediaIds }) => keyListeners.call(mediaIds),
    'chan-epoch-committed': channelKeys.onCommitted,
    'chan-epoch-needed': ({ items }) =>
      void deviceKeys.answerNeeds('chan-epoch-wrap', items, channelKeys.rewrap),
    'chan-epoch-key'(frame) {
      channelKeys.onKey(frame);
      keyListeners.call(null);
    },

    'media-wanted': (frame) => void reserves.onWanted(frame),
    'media-reserve-grant': reserves.onGrant,
    'media-reserve-refused': reserves.onRefused,
    'report-evidence-req': evidence.onRequest,
    'report-evidence-grant': evidence.onGrant,
    'report-evidence-state': evidence.onState,
  };

  function reset(): void {
    deviceKeys.reset();
    newDevices.reset();
    channelKeys.reset();
    reserves.reset();
    evidence.reset();
    urls.reset();
    questions.reset();
    badReserves.clear();
  }

  return createSynchroniser({
    api: { get: () => api, subscribe: () => () => {} },
    frames: mediaFrames,
    handlers,
    reset,
    dispose: reset,
  });
}
