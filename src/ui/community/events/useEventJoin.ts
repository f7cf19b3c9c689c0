import { useCallback } from 'react';
import type { EventApi } from '../../../gateway/community/eventSync';
import { useLatest } from '../../../state/hooks/useLatest';
import { eventJoinFailureMessage } from '../../../vocabulary/community/eventCalls';

type JoinApi = Pick<EventApi, 'joinCommunityEvent' | 'joiningEvents'>;

interface EventJoin extends Pick<EventApi, 'joiningEvents'> {
  readonly join: (communityId: string, eventId: string) => void;
}

/** Joins the call of an event, and gives `onNotice` the reason if that fails. */
export function useEventJoin(
  { joinCommunityEvent, joiningEvents }: JoinApi,
  onNotice: (text: string) => void,
): EventJoin {
  const notify = useLatest(onNotice);
  const join = useCallback(
    async (communityId: string, eventId: string) => {
      const result = await joinCommunityEvent(communityId, eventId);
      const text = result.ok ? null : eventJoinFailureMessage(result.reason);
      if (text) notify.current(text);
    },
    [joinCommunityEvent, notify],
  );
  return { join, joiningEvents };
}
