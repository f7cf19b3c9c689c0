import { createStore } from '../store';

/** The person whose secret conversation is open, or null. */
export const secretThreadStore = createStore<string | null>(null);

export const openSecretThread = secretThreadStore.set;
export const openSecretPeer = secretThreadStore.get;
export const subscribeSecretThread = secretThreadStore.subscribe;
