import { systemKeyboard } from './systemKeyboard';

/** Closes what had a text field in it, and the keyboard before that. */
export const closeWithKeyboard = (close: () => void) => (): void => {
  systemKeyboard.dismiss();
  close();
};
