import { createContext } from 'react';

/** Rises each time that the person asks for what is new in the open thread, from outside it. */
export const NewsAskedContext = createContext(0);
