// Keeps unfinished text of forms that are unmounted while the person looks at another screen.
import { createContext, use, useState } from 'react';

/** Kept texts by the name of the field. They last as long as the provider's map. */
export const KeptTexts = createContext<Map<string, string> | null>(null);

export interface KeptText {
  get(): string;
  set(text: string): void;
}

export function useKeptText(name: string): KeptText {
  const texts = use(KeptTexts);
  const [kept] = useState(() => ({
    get: () => texts?.get(name) ?? '',
    set: (text: string) => void texts?.set(name, text),
  }));
  return kept;
}

/**
 * The text of a form that closes without a question, by back or because the person goes elsewhere. The next time the
 * form has the text again, until `done` is called.
 */
export function useKeptEntry(name: string, initial = '') {
  const kept = useKeptText(name);
  const [text, setText] = useState(() => kept.get() || initial);
  return {
    text,
    write(next: string) {
      kept.set(next === initial ? '' : next);
      setText(next);
    },
    done: () => kept.set(''),
  };
}
