import { createContext, useContext } from 'react';
import type { Phone } from './phone';

export const PhoneContext = createContext<Phone | null>(null);

/** The phone that the app's screens belong to. It is always the same object: screens select their values from it. */
export function usePhone(): Phone {
  const phone = useContext(PhoneContext);
  if (!phone) throw new Error('There is no phone around this screen');
  return phone;
}
