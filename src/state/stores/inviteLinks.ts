import { extractInviteCodes } from '../../vocabulary/community/invites';
import { httpBase } from '../../vocabulary/server';

let inviteBase = '';
let inviteHandler: ((code: string) => void) | null = null;

/** Only links of this server and the app's own ones count as invites. */
export function setInviteBase(serverUrl: string | null | undefined): void {
  inviteBase = serverUrl ? httpBase(serverUrl) : '';
}

export function setInviteHandler(handler: ((code: string) => void) | null): void {
  inviteHandler = handler;
}

export const inviteCodeOf = (url: string | null | undefined): string | null =>
  extractInviteCodes(url, inviteBase, 1)[0] ?? null;

/** False when the caller has to open the link itself. */
export function openInviteUrl(url: string | null | undefined): boolean {
  const code = inviteCodeOf(url);
  if (!code || !inviteHandler) return false;
  inviteHandler(code);
  return true;
}
