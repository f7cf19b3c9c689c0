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
