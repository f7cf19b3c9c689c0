// Confirmations before a friendship ends, and the menu of a long press on a friend.
import { CANCEL, showAlert } from '../overlays/alert';
import { cancelFriendRequestConfirm } from './friendTexts';

export function confirmRemoveFriend(name: string, onConfirm: () => void): void {
  showAlert(
    'Remove friend?',
    `${name} will be removed from your friends, and your chat hidden until you are friends again. Either of you can add the other.`,
    [CANCEL, { text: 'Remove', style: 'destructive', onPress: onConfirm }],
  );
}

export function confirmCancelRequest(name: string, onConfirm: () => void): void {
  const { title, body, confirm, keep } = cancelFriendRequestConfirm(name);
  showAlert(title, body, [
    { text: keep, style: 'cancel' },
    { text: confirm, style: 'destructive', onPress: onConfirm },
  ]);
}

export function confirmBlockUser(name: string, onConfirm: () => void): void {
  showAlert(
    `Block ${name}?`,
    "You'll be hidden from each other and they can't message or call you. This also removes the friendship.",
    [CANCEL, { text: 'Block', style: 'destructive', onPress: onConfirm }],
  );
}

interface FriendActions {
  readonly displayName: string;
  /** Name and number, as in `Ada#0042`. */
  readonly username: string;
  readonly onRemove: () => void;
  readonly onBlock: () => void;
}

export function openFriendActions({ displayName, username, onRemove, onBlock }: FriendActions): void {
  showAlert(displayName, username, [
    { text: 'Remove friend', onPress: onRemove },
    { text: 'Block', style: 'destructive', onPress: onBlock },
    CANCEL,
  ]);
}
