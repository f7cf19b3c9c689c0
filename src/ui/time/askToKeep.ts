import { showAlert } from '../overlays/alert';

/** Asks for confirmation before something is withdrawn or cancelled. */
export const askToKeep = (title: string, message: string, action: string, onConfirm: () => void): void => {
  showAlert(title, message, [
    { text: 'Keep it', style: 'cancel' },
    { text: action, style: 'destructive', onPress: onConfirm },
  ]);
};
