import type { Dialogs } from '../../platform/screen/dialogs';

/** Asks the person in a dialog whether to do one thing. */
export type Ask = (
  title: string,
  message: string,
  action: { readonly label: string; readonly onClick: () => void },
) => void;

export const createAsk =
  (dialogs: Pick<Dialogs, 'alert'>): Ask =>
  (title, message, { label, onClick }) =>
    dialogs.alert(
      title,
      message,
      [
        { text: 'Not now', style: 'cancel' },
        { text: label, onPress: onClick },
      ],
      { cancelable: true },
    );
