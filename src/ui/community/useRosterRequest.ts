import { useEffect } from 'react';
import { useAskAgain } from '../../state/hooks/useAskAgain';

/** Requests a community's list of members unless it is known, and retries while none arrives. */
export function useRosterRequest(
  communityId: string,
  known: boolean,
  requestRoster: (communityId: string) => void,
): void {
  useEffect(() => {
    if (!known) requestRoster(communityId);
  }, [communityId, known, requestRoster]);
  useAskAgain(communityId, known, () => requestRoster(communityId));
}
