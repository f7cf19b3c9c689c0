// Sends media without a server: picked files are ready at once, and the test ends each upload.
import { vi } from 'vitest';
import type { MediaOffers } from '../../../media/client/offers';
import { MediaSends } from '../../../media/send/mediaSends';
import type { Picking } from '../../../media/send/picking';
import { RunningSends } from '../../../media/send/runningSends';
import { SentRetentions } from '../../../media/send/sentRetentions';
import type { PreparedMedia, PreparedPicks, UploadResult } from '../../../media/types';
import { systemClock } from '../../../platform/clock';
import { createFakeSecureStore } from '../../../platform/doubles/secureStore';
import { DraftStore } from '../../../state/stores/drafts';
import type { ConversationMedia } from '../conversation';
import { sampleMedia } from './sampleMedia';

const ALL: MediaOffers = {
  canSend: true,
  tiers: true,
  epochs: true,
  files: true,
  videos: true,
  canRequest: true,
  forwardCarries: true,
  direct: true,
};

export const picksOf = (...prepared: readonly PreparedMedia[]): PreparedPicks => ({
  prepared,
  dropped: 0,
  tooBig: [],
});

export function sampleSending() {
  let offers = ALL;
  let finish: (result: UploadResult) => void = () => {};
  const running = new RunningSends();
  const drafts = new DraftStore(systemClock);
  const pickMedia = vi.fn<Picking['pickMedia']>(async () => picksOf());
  const prepare = vi.fn(async () => picksOf());
  const upload = vi.fn(() => new Promise<UploadResult>((resolve) => (finish = resolve)));
  const retentions = new SentRetentions(createFakeSecureStore());
  const showNotice = vi.fn();
  const sends = new MediaSends({
    clock: systemClock,
    running,
    retentions,
    unsent: { note: () => () => {}, giveBack: async () => {} },
    uploads: { upload, discard() {} },
    picking: { prepare },
    drafts,
    notices: { showNotice },
  });
  const picking = { pickMedia, pickFiles: pickMedia, prepare };
  const media: ConversationMedia = {
    ...sampleMedia().media,
    offers: () => offers,
    retentions,
    sends: running,
    sending: { sends, picking },
  };
  return {
    media,
    drafts,
    running,
    retentions,
    showNotice,
    pickMedia,
    prepare,
    upload,
    finish: (result: UploadResult) => finish(result),
    setOffers(change: Partial<MediaOffers>) {
      offers = { ...offers, ...change };
    },
  };
}
