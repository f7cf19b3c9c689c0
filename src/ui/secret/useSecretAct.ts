import { useState } from 'react';
import { secretHostErrorText } from '../../secretchat/texts/dialogs';

export interface SecretMessage {
  readonly text: string;
  readonly tone?: 'error';
}

export const secretErrorText = (error: unknown): string =>
  secretHostErrorText(error instanceof Error ? error.message : String(error));

/** Something to do, which yields what the person is told of its outcome. */
export type SecretWork = () => Promise<string | null | undefined>;

/** One thing at a time that a screen has the secret chats do, and what came of the last one. */
export function useSecretAct() {
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState<SecretMessage | null>(null);
  const act = async (work: SecretWork): Promise<void> => {
    setBusy(true);
    setMessage(null);
    try {
      const text = await work();
      if (text) setMessage({ text });
    } catch (error) {
      const text = secretErrorText(error);
      if (text) setMessage({ text, tone: 'error' });
    }
    setBusy(false);
  };
  return { busy, message, setMessage, act };
}

export type SecretAct = ReturnType<typeof useSecretAct>['act'];
