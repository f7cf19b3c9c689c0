import { type AlertButton, type AlertOptions, dialogs } from '../../platform/dialogs';

export type { AlertButton } from '../../platform/dialogs';

/** Leaving an alert by back or by a tap outside does what its cancel button does, or else `onLeave`. */
export function alertBackOptions(buttons?: readonly AlertButton[], onLeave?: () => void): AlertOptions {
  const cancel = buttons?.find((b) => b.style === 'cancel');
  const onPress = cancel ? cancel.onPress : onLeave;
  return { cancelable: true, ...(onPress && { onDismiss: () => onPress() }) };
}

/** Leaves everything as it is. */
export const CANCEL: AlertButton = { text: 'Cancel', style: 'cancel' };

/** Gives the function that takes it back, as if it had never been asked. */
export function showAlert(
  title: string,
  message?: string,
  buttons?: readonly AlertButton[],
  onLeave?: () => void,
): () => void {
  return dialogs.alert(title, message, buttons, alertBackOptions(buttons, onLeave));
}
