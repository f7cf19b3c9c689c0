import type { ServerFeatures } from '../../gateway/contracts';
import type { GatewayConnection } from '../../gateway/line/connection';

/** What the server lets people do with pictures, videos and files. */
export interface MediaOffers {
  readonly canSend: boolean;
  readonly tiers: boolean;
  readonly epochs: boolean;
  readonly files: boolean;
  readonly videos: boolean;
  readonly canRequest: boolean;
  readonly forwardCarries: boolean;
  readonly direct: boolean;
}

export function mediaOffers(features: ServerFeatures): MediaOffers {
  const canSend = features.mediaAttachments === true;
  const tiers = canSend && features.mediaTiers === true;
  return {
    canSend,
    tiers,
    epochs: tiers && features.mediaEpochs === true,
    files: canSend && features.unifiedFiles === true,
    videos: canSend && features.videoAttachments === true,
    canRequest: canSend && features.mediaRerequest === true,
    forwardCarries: canSend && features.forwardMedia === true,
    direct: canSend && features.mediaDirect === true,
  };
}

/** Whether the server keeps profile pictures; assumed until its features are known, at the sign-in. */
export const offersAvatars = ({
  authed,
  features,
}: Pick<GatewayConnection, 'authed' | 'features'>): boolean => !authed || features.avatars === true;
