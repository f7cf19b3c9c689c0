// What somebody has begun to write on a screen that is made anew while they are elsewhere, be it to look something up.
import { createContext, use, useState } from 'react';

/** By the field's name. Whoever provides it decides how long the texts hold. */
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
 * The text of a form that back, or whatever leads the person elsewhere, closes without a question. It is there again until
 * they are `done` with it.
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
