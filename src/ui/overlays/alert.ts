import { type AlertButton, type AlertOptions, dialogs } from '../../platform/screen/dialogs';

export type { AlertButton } from '../../platform/screen/dialogs';

/** Dismissing an alert, by back or by a tap outside, runs its cancel button, or `onLeave` if it has none. */
export function alertBackOptions(buttons?: readonly AlertButton[], onLeave?: () => void): AlertOptions {
  const cancel = buttons?.find((b) => b.style === 'cancel');
  const onPress = cancel ? cancel.onPress : onLeave;
  return { cancelable: true, ...(onPress && { onDismiss: () => onPress() }) };
}

export const CANCEL: AlertButton = { text: 'Cancel', style: 'cancel' };

/** Returns the function that withdraws the alert without running any button. */
export function showAlert(
  title: string,
  message?: string,
  buttons?: readonly AlertButton[],
  onLeave?: () => void,
): () => void {
  return dialogs.alert(title, message, buttons, alertBackOptions(buttons, onLeave));
}
