import { later, now, type Open, repeated } from '../gateway/line/sentFrames';
import { sessionSends } from '../gateway/people/sends';
import type { ConversationRef } from '../vocabulary/chat/places';
import type { RetentionPick } from '../vocabulary/files/retention';

interface OfTransfer {
  readonly transferId: string;
}
interface OfMedia {
  readonly mediaId: string;
}
interface OfConversation {
  readonly conversationRef: ConversationRef;
}
interface OfCommunity {
  readonly communityId: string;
}
interface Picture {
  readonly size: number;
  readonly mime: string;
}
type Evidence = Open<OfMedia & { readonly reportId: string }>;

/** How long files, and the pictures of people and communities, wait for a connection. */
export const FILE_LIVE_WAIT_MS = 12_000;

// Uploads and key exchanges end with the connection they began on, so their frames are sent `now`.

export const fileSends = {
  'file-offer': now<
    Picture & {
      readonly toUserId: string;
      readonly name: string;
      readonly mode: 'relay';
      readonly sha256: string;
    }
  >(),
  'file-accept': later<OfTransfer>(),
  'file-decline': repeated<OfTransfer>({ outlasts: true }),
  'file-cancel': repeated<OfTransfer>({ outlasts: true }),
  'file-complete': later<OfTransfer & { readonly ok: boolean }>(),
  'file-relay-request': now<OfTransfer & { readonly cipherSize: number }>(),
  'file-relay-done': later<Open<OfTransfer>>(),
  'file-relay-fetch': now<OfTransfer>(),
  'file-relay-ack': later<OfTransfer>(),
};

export const avatarSends = {
  'avatar-upload-request': now<Picture>(),
  // The picture is uploaded by then, so these do no harm when they are sent late or twice.
  'avatar-commit': repeated(),
  'avatar-clear': repeated(),
};

export const communityIconSends = {
  'community-icon-upload-request': now<OfCommunity & Picture>(),
  'community-icon-commit': repeated<OfCommunity>(),
  'community-icon-clear': repeated<OfCommunity>(),
};

export const mediaSends = {
  'media-upload-request': now<
    OfConversation & {
      readonly items: readonly object[];
      readonly retention?: RetentionPick;
      readonly epochs?: true;
    }
  >(),
  'media-history-req': later<
    OfConversation & { readonly before: number | undefined; readonly beforeId: string | undefined }
  >(),
  'media-usage-req': later(),
  'media-remove-server-copy': later<OfMedia>(),
  'media-rerequest': now<OfConversation & OfMedia & { readonly messageId: string }>(),
  'media-fetch': later<OfMedia>(),

  // The list of devices, which shows whose key is new.
  'sessions-req': sessionSends['sessions-req'],
  'device-key-register': now<{
    readonly pub: string;
    readonly epochs: true;
    readonly rerequest: true;
  }>(),
  'media-key-wrap': now<{ readonly items: readonly unknown[] }>(),
  'media-key-bad': now<OfMedia>(),
  'chan-epoch-commit': now<{
    readonly channelId: string;
    readonly epoch: number;
    readonly kcv: string;
    readonly wraps: readonly object[];
  }>(),
  'chan-epoch-wrap': now<{ readonly items: readonly unknown[] }>(),
  'chan-epoch-bad': now<{ readonly channelId: string; readonly epoch: number }>(),

  'media-have': now<{ readonly mediaIds: readonly string[]; readonly has: boolean }>(),
  'media-reserve-request': now<OfMedia>(),
  'media-reserve-done': now<Open<{ readonly reserveId: string }>>(),
  'media-reserve-bad': now<OfMedia>(),

  'report-evidence-copy': now<Evidence>(),
  'report-evidence-upload-req': now<Evidence>(),
  'report-evidence-uploaded': now<Evidence>(),
};

export const directSends = {
  'media-direct-status-req': now<OfConversation & { readonly mediaIds: readonly string[] }>(),
  'media-direct-want': now<OfConversation & OfMedia>(),
  'media-direct-done': now<OfMedia & { readonly roomId: string; readonly outcome: string }>(),
};
