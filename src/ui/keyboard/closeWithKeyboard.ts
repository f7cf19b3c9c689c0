import { systemKeyboard } from './systemKeyboard';

/** Dismisses the keyboard before it closes a view with a text field. */
export const closeWithKeyboard = (close: () => void) => (): void => {
  systemKeyboard.dismiss();
  close();
};
