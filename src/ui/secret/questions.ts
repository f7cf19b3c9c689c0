// Questions about the secret chats, asked in alerts. They close with the shell: none may cover a ringing call, or be
// shown to the next person who signs in.
import type { AlertButton } from '../../platform/screen/dialogs';
import type { Readable } from '../../state/store';
import { callInFront } from '../../state/stores/callInFront';
import { subscribeToAll } from '../../state/subscribeToAll';
import { showAlert } from '../overlays/alert';

interface Choice<T> extends Pick<AlertButton, 'text' | 'style'> {
  readonly answer: T;
}

const NEVER: Readable<boolean> = { get: () => false, subscribe: () => () => {} };

const open = new Set<() => void>();

/**
 * Resolves to null if the question is taken back, which also happens once it `isMoot`. Dismissing the alert presses its
 * "cancel" button, which must change nothing; without such a button, it gives null as well.
 */
export function ask<T>(
  title: string,
  message: string,
  choices: readonly Choice<T>[],
  isMoot: Readable<boolean> = NEVER,
): Promise<T | null> {
  // During a call, the person could take the question for one of the caller's.
  const isOver = () => callInFront.get() || isMoot.get();
  if (isOver()) return Promise.resolve(null);
  return new Promise((resolve) => {
    const settle = (answer: T | null) => {
      unsubscribe();
      open.delete(end);
      resolve(answer);
    };
    const buttons = choices.map(({ text, style, answer }) => ({
      text,
      style,
      onPress: () => settle(answer),
    }));
    const takeBack = showAlert(title, message, buttons, () => settle(null));
    const end = () => {
      takeBack();
      settle(null);
    };
    const unsubscribe = subscribeToAll(
      callInFront,
      isMoot,
    )(() => {
      if (isOver()) end();
    });
    open.add(end);
  });
}

const NO = { text: 'Cancel', style: 'cancel', answer: false } as const;

export const askYes = async (title: string, message: string, yes: string): Promise<boolean> =>
  (await ask<boolean>(title, message, [NO, { text: yes, answer: true }])) ?? false;

export function takeBackQuestions(): void {
  for (const end of [...open]) end();
}
