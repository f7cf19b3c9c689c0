import {
  SECRET_SHOW_NUMBERS,
  type SecretDialogText,
  secretConfirmText,
} from '../../secretchat/texts/dialogs';
import { secretHistoryText } from '../../secretchat/texts/history';
import type { SecretConfirmAnswer, SecretConfirmRequest } from '../../secretchat/vault/types';
import { askOnApprovalSurface } from './linking/approvalSurface';
import { forgetShownKey } from './page/shownKey';
import { ask } from './questions';

const GRAVE: ReadonlySet<SecretConfirmRequest['kind']> = new Set([
  'reset',
  'leave',
  'wipe',
  'remove',
  'lost',
  'recovery-remove',
]);

const CANCEL = { text: 'Cancel', style: 'cancel', answer: false } as const;

async function askText({ message, detail, ok, numbers }: SecretDialogText, grave: boolean): Promise<boolean> {
  const answer = await ask<boolean | 'numbers'>(message, detail, [
    CANCEL,
    ...(numbers ? [{ text: SECRET_SHOW_NUMBERS, answer: 'numbers' } as const] : []),
    { text: ok, style: grave ? 'destructive' : 'default', answer: true },
  ]);
  return answer === 'numbers' && numbers ? askText(numbers, grave) : answer === true;
}

async function askRemoveOthers(oldClaims: readonly string[]): Promise<SecretConfirmAnswer> {
  const { message, detail, keep, remove, notUsed } = secretHistoryText.restore.removeOthers;
  const text = oldClaims.length > 0 ? `${detail}\n\n${notUsed(oldClaims)}` : detail;
  return ask<SecretConfirmAnswer>(message, text, [
    CANCEL,
    { text: keep, answer: { removeOthers: false } },
    { text: remove, style: 'destructive', answer: { removeOthers: true } },
  ]);
}

export type FriendNames = (userId: string) => string | undefined;

/** Asks the person what the vault wants to have confirmed. A question without an answer counts as refused. */
export async function confirmSecret(
  request: SecretConfirmRequest,
  nameOf: FriendNames = () => undefined,
): Promise<SecretConfirmAnswer> {
  const onSurface = request.kind === 'approve' ? askOnApprovalSurface(request) : null;
  if (onSurface) return onSurface;
  const text = secretConfirmText(request, 'contactId' in request ? nameOf(request.contactId) : undefined);
  if (!text || !(await askText(text, GRAVE.has(request.kind)))) return false;
  // From here on the vault itself knows whether the recovery key was saved.
  if (request.kind === 'recovery-save') forgetShownKey();
  const isAboutOthers = request.kind === 'restore' && request.others.length > 0;
  return isAboutOthers ? ((await askRemoveOthers(request.oldClaims)) ?? false) : true;
}
