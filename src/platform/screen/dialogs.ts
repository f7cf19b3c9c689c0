import { isOwnDoing } from '../input/presses';
import { createListeners } from '../listeners';

export interface AlertButton {
  text: string;
  style?: 'default' | 'cancel' | 'destructive';
  onPress?: () => void;
}

export interface AlertOptions {
  /** Whether back, Escape or a tap outside ends it. */
  cancelable?: boolean;
  /** Runs when the alert was ended that way, not after a button. */
  onDismiss?: () => void;
}

export interface AlertRequest {
  readonly id: number;
  readonly title: string;
  readonly message: string;
  /** Never empty. */
  readonly buttons: readonly AlertButton[];
  readonly cancelable: boolean;
  /** It wasn't asked for in the handler of a press or a key, so the person may not expect it. */
  readonly byItself: boolean;
}

export interface Dialogs {
  /** Gives the function that takes the alert back, without a button and without `onDismiss`. */
  alert(
    title: string,
    message?: string,
    buttons?: readonly AlertButton[],
    options?: AlertOptions,
  ): () => void;
  /** The alert to draw, the oldest that waits; null when there is none. */
  get(): AlertRequest | null;
  subscribe(listener: () => void): () => void;
  /** Ends the alert and runs the button's action. Does nothing for an alert that has ended. */
  press(id: number, button: number): void;
  /** Ends the alert without a button, if it is cancelable. */
  dismiss(id: number): void;
  /** Takes back all alerts, the one on screen too. */
  takeBackAll(): void;
  /** Hides what waits now, until the function that it gives brings it back. Later alerts come all the same. */
  putAside(): () => void;
}

export function createDialogs(): Dialogs {
  const listeners = createListeners<void>();
  let queue: readonly (AlertRequest & { onDismiss?: () => void })[] = [];
  let lastId = 0;
  /** The id of the newest alert that was put aside. */
  let restingId = 0;

  const current = () => queue.find(({ id }) => id > restingId);
  const restUpTo = (id: number) => {
    restingId = id;
    listeners.call();
  };

  const end = (id: number) => {
    const left = queue.filter((request) => request.id !== id);
    if (left.length === queue.length) return;
    queue = left;
    listeners.call();
  };

  return {
    alert(title, message = '', buttons = [], { cancelable = false, onDismiss } = {}) {
      lastId += 1;
      const id = lastId;
      const shown = buttons.length > 0 ? buttons : [{ text: 'OK' }];
      const request = { id, title, message, buttons: shown, cancelable, byItself: !isOwnDoing(), onDismiss };
      queue = [...queue, request];
      listeners.call();
      return () => end(id);
    },
    get: () => current() ?? null,
    subscribe: (listener) => listeners.add(listener),
    press(id, button) {
      const request = current();
      const pressed = request?.id === id ? request.buttons[button] : undefined;
      if (!pressed) return;
      end(id);
      pressed.onPress?.();
    },
    dismiss(id) {
      const request = current();
      if (request?.id !== id || !request.cancelable) return;
      end(id);
      request.onDismiss?.();
    },
    takeBackAll() {
      queue = [];
      listeners.call();
    },
    putAside() {
      restUpTo(lastId);
      return () => restUpTo(0);
    },
  };
}

/** The one queue that the dialog host draws. */
export const dialogs: Dialogs = createDialogs();
