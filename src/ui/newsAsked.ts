import { createContext } from 'react';

/** Increases each time the person asks, outside the open thread, to see its new messages. */
export const NewsAskedContext = createContext(0);
