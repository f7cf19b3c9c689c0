// Tells when a friend request that was sent from here has landed. The server answers none directly: a request
// that landed shows as a new entry among those sent, a refused one as an error.
import { useEffect, useState } from 'react';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useStore } from '../../state/hooks/useStore';
import { createStore, type Store } from '../../state/store';

export type AddFriendGateway = Pick<MobileGateway, 'people' | 'subscribe'>;

export interface AddFriendFeedback {
  /** Whom the last request went to, once it has landed. */
  readonly sentTo: string | null;
  readonly submit: (handle: string) => void;
  readonly reset: () => void;
}

type FeedbackEngine = Pick<Store<string | null>, 'get' | 'subscribe'> &
  Pick<AddFriendFeedback, 'submit' | 'reset'> & {
    /** To be called after each change of the gateway. */
    look(): void;
  };

const sameHandle = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

export function createAddFriendFeedback(gateway: AddFriendGateway): FeedbackEngine {
  const { get, set, subscribe } = createStore<string | null>(null);
  let waitingFor: string | null = null;
  let lastCount = gateway.people.outgoing.length;
  /** Whom the line shown is about. */
  let landedFor: string | null = null;
  return {
    get,
    subscribe,
    look() {
      const { outgoing, friendError } = gateway.people;
      if (friendError) waitingFor = null;
      // Answered, so there is nothing left to wait for.
      if (landedFor !== null && !outgoing.some(({ userId }) => userId === landedFor)) {
        landedFor = null;
        set(null);
      }
      if (outgoing.length === lastCount) return;
      const handle = waitingFor;
      if (handle !== null && outgoing.length > lastCount) {
        const landed = outgoing.find(({ username }) => sameHandle(username, handle));
        landedFor = landed?.userId ?? null;
        set(landed?.displayName ?? handle);
      }
      waitingFor = null;
      lastCount = outgoing.length;
    },
    submit(handle) {
      waitingFor = handle;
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
  return { sentTo: useStore(feedback), submit: feedback.submit, reset: feedback.reset };
}
