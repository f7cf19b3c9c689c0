// What comes of the person's own actions, and the texts about it, for all screens that offer them.
import type { SecretSyncController } from '../../secretchat/sync/controller';
import type { StartFreshResult } from '../../secretchat/sync/ownDevices';
import { certifiedView, type SecretNotice, type SecretSyncState } from '../../secretchat/sync/syncState';
import { secretNoticeText, secretRefusalText } from '../../secretchat/texts/dialogs';
import { secretHistoryText } from '../../secretchat/texts/history';
import { secretPaneText } from '../../secretchat/texts/pane';
import type { ListedSecretDevice } from '../../secretchat/vault/types';
import type { SecretMessage } from './useSecretAct';

const { result, thisDevice } = secretPaneText;
const { lost } = secretHistoryText;

/** Null if the action succeeded, or the person changed their mind. */
export const refusalText = (outcome: string): string | null =>
  outcome === 'ok' || outcome === 'declined' ? null : secretRefusalText(outcome);

/**
 * A removal that got no response or has to wait still happens by itself, which `fate` reports then. `keys`: those that
 * the removal has to replace. Somebody else may have taken the device off the list, and left it the keys.
 */
export function removalMessage(
  outcome: string,
  sdIds: readonly string[],
  done: string,
  keys?: string,
): SecretMessage {
  if (outcome === 'ok') return { text: done };
  const text = secretRefusalText(outcome);
  if (outcome !== 'unanswered' && outcome !== 'later') return { text };
  const isLeft = ({ sdId }: ListedSecretDevice) => sdIds.includes(sdId);
  const fate = ({ vault }: SecretSyncState) => {
    const own = certifiedView(vault);
    return own && own.aikPub !== keys && !own.devices.some(isLeft) ? done : null;
  };
  return { text, fate };
}

/** Whether this phone can give the account new keys, which a removed device doesn't get. */
export function changesKeys({ vault, v2Switch }: SecretSyncState): boolean {
  const certified = certifiedView(vault);
  return v2Switch && certified?.v2 === true && !certified.disowned;
}

/**
 * Removes a device that somebody else may have used. `done` is the text if that succeeds. Where the keys can't be
 * changed, it advises a fresh start, as the device may have copied them.
 */
export async function shutOut(
  controller: SecretSyncController,
  { sdId, label }: Pick<ListedSecretDevice, 'sdId' | 'label'>,
): Promise<{ readonly outcome: string; readonly done: string }> {
  return changesKeys(controller.get())
    ? { outcome: await controller.ownDevices.lostOrStolen([sdId]), done: lost.result }
    : { outcome: await controller.ownDevices.remove(sdId), done: result.removed(label, true) };
}

export function leftText(outcome: string): string {
  if (outcome === 'declined') return secretRefusalText(outcome);
  return outcome === 'ok' ? result.left : result.leftUnpublished;
}

/**
 * `fate` reports later that a fresh start without a response has taken effect, or that another device has stopped one
 * that waits for days.
 */
export function freshMessage(outcome: StartFreshResult, { notices: before }: SecretSyncState): SecretMessage {
  if (!outcome.ok) {
    const { refused, aikPub } = outcome;
    const fate = ({ vault }: SecretSyncState) =>
      vault?.kind === 'certified' && vault.aikPub === aikPub ? result.startFresh() : null;
    return { text: secretRefusalText(refused), fate };
  }
  const stopped = secretNoticeText({ kind: 'reset-cancelled' }, () => false) ?? null;
  const isNews = (told: SecretNotice) => told.notice.kind === 'reset-cancelled' && !before.includes(told);
  const fate = ({ notices, status }: SecretSyncState) =>
    !status?.pendingReset && notices.some(isNews) ? stopped : null;
  return { text: result.startFresh(outcome.landsAt), fate };
}

/**
 * Whether a reset takes effect at once. A device that holds the current identity doesn't have to wait for objections.
 */
export const startsFreshAtOnce = ({ vault, claimed }: SecretSyncState): boolean =>
  vault?.kind === 'certified' || (vault?.kind === 'device' && vault.red === true && claimed);

/**
 * Whether a reset that waits would take the secret chats from this phone. Whoever lost the phone, asked for the reset
 * and then found the phone must know that.
 */
export function losesByReset({ vault }: SecretSyncState): boolean {
  const certified = certifiedView(vault);
  return certified !== null && !certified.disowned;
}

/**
 * Whether the recovery key can bring the secret chats back on this phone. It can't while the phone holds an identity,
 * even one that it no longer trusts.
 */
export const canRestore = ({ vault, v2Switch }: SecretSyncState): boolean =>
  v2Switch && !(vault?.kind === 'device' && vault.red);

/** Why this phone has to be approved. */
export function approveHint({ vault, claimed }: SecretSyncState): string {
  if (vault?.kind === 'device' && vault.displaced) return thisDevice.displacedHint;
  if (vault?.kind !== 'device' || !vault.red) return thisDevice.notApprovedHint;
  return claimed ? thisDevice.redHint : thisDevice.redUnlistedHint;
}
