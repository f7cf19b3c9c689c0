import { type PreviewKind, previewBody } from '../chat/previews';

export const FRIEND_REQUEST_TITLE = 'Friend request';
export const FRIEND_ACCEPTED_BODY = 'Accepted your friend request';
/** Names no certain reason, as the server gives it only as a code. */
export const GROUP_REFUSED = 'That didn’t work in the group — you may no longer be allowed to do it.';
/** How long a group call stays empty before the screen explains that it doesn't ring. */
export const GROUP_CALL_HINT_DELAY_MS = 3000;

export const friendRequestText = (name: string): string => `${name} sent you a friend request`;
export const friendAcceptedText = (name: string): string => `${name} accepted your friend request`;

interface ChannelPing {
  readonly author: string;
  readonly body: string;
  readonly kind?: PreviewKind;
  readonly replyOnly?: boolean;
}

export function channelPingLine({ author, body, kind, replyOnly }: ChannelPing): string {
  const line = `${author} ${replyOnly ? 'replied to you' : 'mentioned you'}`;
  const preview = previewBody(body, kind);
  return preview ? `${line}: ${preview}` : line;
}

export const channelNoticeTitle = (channel: string, community?: string): string =>
  community ? `#${channel} · ${community}` : `#${channel}`;

export const groupCallWaitingLine = (group: string): string =>
  `Group calls don't ring. Everyone in ${group.trim() || 'the group'} is notified and sees a Join button in the chat.`;

export const groupCallButtonLabel = (group: string, running: boolean): string =>
  running ? `Join the call in ${group}` : `Start a call in ${group} (it doesn't ring)`;

/** System notifications read their texts as markup. */
export const escapeNotifText = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
