import { showAlert } from '../overlays/alert';

/** Asks before something is taken back. */
export const askToKeep = (title: string, message: string, action: string, onConfirm: () => void): void => {
  showAlert(title, message, [
    { text: 'Keep it', style: 'cancel' },
    { text: action, style: 'destructive', onPress: onConfirm },
  ]);
};
