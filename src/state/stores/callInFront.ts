import { createStore } from '../store';

/** Whether a call, or its ring, lies over the app: then nobody looks at what is beneath. */
export const callInFront = createStore(false);
