import { useEffect } from 'react';
import { useAskAgain } from '../../state/hooks/useAskAgain';

/** Has the server name a community's members, unless it has done so. */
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
