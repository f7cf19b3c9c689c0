import { createStore } from '../store';

/** Whether a tapped notification asks for the Friends tab. A repeated request is told again. */
export const friendsTapStore = createStore(false, (before, next) => !before && !next);

export const friendsTapPending = friendsTapStore.get;
export const subscribeFriendsTap = friendsTapStore.subscribe;
export const requestFriendsPending = (): void => friendsTapStore.set(true);
export const clearFriendsTap = (): void => friendsTapStore.set(false);
