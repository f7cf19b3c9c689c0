import { useEffect } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { setSearch } from '../../../phone/navigation/whereabouts';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { SearchScreen } from '../../../ui/messages/search/SearchScreen';

/** Without its members, what was written in a community would be by "Someone". */
function useAuthorsOfHits(gateway: MobileGateway): void {
  const hits = useGatewayValue(gateway, (g) => g.search.results);
  const connected = useGatewayValue(gateway, (g) => g.authed);
  useEffect(() => {
    if (!connected) return;
    const communityIds = new Set(hits?.map((hit) => hit.communityId));
    for (const id of communityIds) if (id && !gateway.communityRosters.has(id)) gateway.requestRoster(id);
  }, [hits, connected, gateway]);
}

export function SearchView({ selfUserId }: { readonly selfUserId: string }) {
  const { gateway, navigation, openTag } = usePhone();
  useAuthorsOfHits(gateway);
  return (
    <SearchScreen
      selfUserId={selfUserId}
      gateway={gateway}
      onBack={() => navigation.go(setSearch(false))}
      onOpenHit={openTag}
    />
  );
}
