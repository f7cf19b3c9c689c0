import { useEffect } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { setSearch } from '../../../phone/navigation/navigationState';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { SearchScreen } from '../../../ui/messages/search/SearchScreen';

/** Requests the members of communities with hits: otherwise their authors would be called "Someone". */
function useAuthorsOfHits(gateway: MobileGateway): void {
  const hits = useGatewayValue(gateway, (g) => g.search.results);
  const connected = useGatewayValue(gateway, (g) => g.authed);
  useEffect(() => {
    if (!connected) return;
    const { rosters, requestRoster } = gateway.communities;
    const ids = new Set(hits?.map(({ place }) => (place.kind === 'channel' ? place.communityId : '')));
    for (const id of ids) if (id && !rosters.has(id)) requestRoster(id);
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
