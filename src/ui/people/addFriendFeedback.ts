// Tells when a friend request sent from here has landed, that is, reached somebody. The server doesn't answer requests
// directly: one that landed appears in the list of outgoing requests or as a new friend, a refused one sets
// `friendError`.
import { useEffect, useState } from 'react';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useStore } from '../../state/hooks/useStore';
import { createStore, type Store } from '../../state/store';

type AddFriendGateway = Pick<MobileGateway, 'people' | 'subscribe'>;

export interface LandedRequest {
  /** The name of the person it reached. */
  readonly name: string;
  /** They had sent a request too, so both are friends at once. */
  readonly isFriend: boolean;
}

export interface AddFriendFeedback {
  /** The last request, once it has landed. */
  readonly landed: LandedRequest | null;
  readonly submit: (handle: string) => void;
  readonly reset: () => void;
}

type FeedbackEngine = Pick<Store<LandedRequest | null>, 'get' | 'subscribe'> &
  Pick<AddFriendFeedback, 'submit' | 'reset'> & {
    /** Has to be called after each change of the gateway. */
    look(): void;
  };

const sameHandle = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

export function createAddFriendFeedback(gateway: AddFriendGateway): FeedbackEngine {
  const { get, set, subscribe } = createStore<LandedRequest | null>(null);
  let waitingFor: string | null = null;
  let lastCount = gateway.people.outgoing.length;
  /** User id of the person whom the shown result is about. */
  let landedFor: string | null = null;
  const friendOf = (handle: string) =>
    gateway.people.friends.find(({ username }) => sameHandle(username, handle));
  return {
    get,
    subscribe,
    look() {
      const { friends, outgoing, friendError } = gateway.people;
      if (friendError) waitingFor = null;
      // The request was answered or the friendship has ended, so its result is outdated.
      const told = get()?.isFriend ? friends : outgoing;
      if (landedFor !== null && !told.some(({ userId }) => userId === landedFor)) {
        landedFor = null;
        set(null);
      }
      const friend = waitingFor === null ? undefined : friendOf(waitingFor);
      if (friend) {
        waitingFor = null;
        landedFor = friend.userId;
        set({ name: friend.displayName, isFriend: true });
      }
      if (outgoing.length === lastCount) return;
      const handle = waitingFor;
      if (handle !== null && outgoing.length > lastCount) {
        const landed = outgoing.find(({ username }) => sameHandle(username, handle));
        landedFor = landed?.userId ?? null;
        set({ name: landed?.displayName ?? handle, isFriend: false });
      }
      waitingFor = null;
      lastCount = outgoing.length;
    },
    submit(handle) {
      // The server refuses a request to a friend, so this one never lands.
      waitingFor = friendOf(handle) ? null : handle;
      set(null);
      gateway.people.addFriend(handle);
    },
    reset() {
      waitingFor = null;
      set(null);
      if (gateway.people.friendError) gateway.people.clearFriendError();
    },
  };
}

export function useAddFriendFeedback(gateway: AddFriendGateway): AddFriendFeedback {
  const [feedback] = useState(() => createAddFriendFeedback(gateway));
  const { subscribe } = gateway;
  useEffect(() => {
    feedback.look();
    return subscribe(feedback.look);
  }, [subscribe, feedback]);
  return { landed: useStore(feedback), submit: feedback.submit, reset: feedback.reset };
}
