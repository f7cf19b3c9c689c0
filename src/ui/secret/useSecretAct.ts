import { useEffect, useState } from 'react';
import type { SecretSyncState } from '../../secretchat/sync/syncState';
import { secretHostErrorText } from '../../secretchat/texts/dialogs';

export interface SecretMessage {
  readonly text: string;
  readonly tone?: 'error';
  /** What became of a step that had no answer yet; null while nobody knows. */
  readonly fate?: (state: SecretSyncState) => string | null;
  /** It came by itself, while the person may look at something else. */
  readonly isLate?: true;
}

export const secretErrorText = (error: unknown): string =>
  secretHostErrorText(error instanceof Error ? error.message : String(error));

/** Something to do, which yields what the person is told of its outcome. */
export type SecretWork = () => Promise<SecretMessage | string | null | undefined>;

export const messageOf = (told: SecretMessage | string): SecretMessage =>
  typeof told === 'string' ? { text: told } : told;

/** Puts the fate of a step in the place of its message, once it is known. */
export function useFate(
  state: SecretSyncState,
  message: SecretMessage | null,
  setMessage: (message: SecretMessage) => void,
): void {
  const fate = message?.fate?.(state) ?? null;
  useEffect(() => {
    if (fate !== null) setMessage({ text: fate, isLate: true });
  }, [fate, setMessage]);
}

/** One thing at a time that a screen has the secret chats do, and what came of the last one. */
export function useSecretAct() {
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState<SecretMessage | null>(null);
  const act = async (work: SecretWork): Promise<void> => {
    setBusy(true);
    setMessage(null);
    try {
      const told = await work();
      if (told) setMessage(messageOf(told));
    } catch (error) {
      const text = secretErrorText(error);
      if (text) setMessage({ text, tone: 'error' });
    }
    setBusy(false);
  };
  return { busy, message, setMessage, act };
}

export type SecretAct = ReturnType<typeof useSecretAct>['act'];
