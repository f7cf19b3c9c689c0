import { SearchScreen } from '../../ui/lists/SearchScreen';
import type { SelfViewProps } from '../shell';
import { setSearch } from '../shellView';

export const SearchView = ({ shell, selfUserId }: SelfViewProps) => (
  <SearchScreen
    selfUserId={selfUserId}
    gateway={shell.gateway}
    onBack={() => shell.change(setSearch(false))}
    onOpenHit={shell.deepLink.openTag}
  />
);
