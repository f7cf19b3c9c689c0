import { useEffect, useState } from 'react';
import type { SecretSyncState } from '../../secretchat/sync/syncState';
import { secretHostErrorText } from '../../secretchat/texts/dialogs';

export interface SecretMessage {
  readonly text: string;
  readonly tone?: 'error';
  /** Finds the outcome of an action that got no response; null until it is known. */
  readonly fate?: (state: SecretSyncState) => string | null;
  /** The outcome came later by itself, so the page doesn't scroll to it. */
  readonly isLate?: true;
}

export const secretErrorText = (error: unknown): string =>
  secretHostErrorText(error instanceof Error ? error.message : String(error));

/** An action, which resolves to the message about its outcome. */
export type SecretWork = () => Promise<SecretMessage | string | null | undefined>;

export const messageOf = (told: SecretMessage | string): SecretMessage =>
  typeof told === 'string' ? { text: told } : told;

/** Replaces the message about an action once its `fate` is known. */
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

/** Runs the actions of a screen, and keeps the message about the last one. */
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
