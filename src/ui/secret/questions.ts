// Questions about the secret chats as alerts. They go with the shell: none may lie over a ringing call, or greet
// whoever signs in next.
import type { AlertButton } from '../../platform/dialogs';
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
 * Null when the question was taken back. Leaving it answers what its "cancel" button does, which must change nothing;
 * without such a button it answers nothing either. It is taken back as soon as it `isMoot`.
 */
export function ask<T>(
  title: string,
  message: string,
  choices: readonly Choice<T>[],
  isMoot: Readable<boolean> = NEVER,
): Promise<T | null> {
  // Over a call nobody would know by whom they are asked.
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
