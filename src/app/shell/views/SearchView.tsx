import { useEffect } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { SearchScreen } from '../../../ui/messages/search/SearchScreen';
import type { SelfViewProps } from '../shellContext';
import { setSearch } from '../shellView';

/** Without its members, what was written in a community would be by "Someone". */
function useAuthorsOfHits(gateway: MobileGateway): void {
  const hits = useGatewayValue(gateway, (g) => g.search.results);
  useEffect(() => {
    const communityIds = new Set(hits?.map((hit) => hit.communityId));
    for (const id of communityIds) if (id && !gateway.communityRosters.has(id)) gateway.requestRoster(id);
  }, [hits, gateway]);
}

export function SearchView({ shell, selfUserId }: SelfViewProps) {
  useAuthorsOfHits(shell.gateway);
  return (
    <SearchScreen
      selfUserId={selfUserId}
      gateway={shell.gateway}
      onBack={() => shell.change(setSearch(false))}
      onOpenHit={shell.deepLink.openTag}
    />
  );
}
