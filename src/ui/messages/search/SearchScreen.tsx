import { useCallback, useEffect, useMemo, useState } from 'react';
import { Pressable, View } from 'react-native';
import type { NotificationTag } from '../../../account/notifications/notificationTags';
import type { SearchHit } from '../../../gateway/chats/searchSync';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { systemClock } from '../../../platform/clock';
import { announce } from '../../../platform/screen/announce';
import { useLatest } from '../../../state/hooks/useLatest';
import { useMidnightRefresh } from '../../../state/hooks/useMidnightRefresh';
import { MAX_SEARCH_QUERY_LEN, MIN_SEARCH_QUERY_LEN } from '../../../vocabulary/limits';
import { plural } from '../../../vocabulary/plural';
import { IconButton } from '../../controls/IconButton';
import { RowList } from '../../controls/RowList';
import { SearchField } from '../../controls/SearchField';
import { createStyles } from '../../createStyles';
import { systemKeyboard } from '../../keyboard/systemKeyboard';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, iconSize, space, touch, typeScale } from '../../theme';
import { SearchHeadRow, SearchHitRow } from './SearchHitRow';
import {
  groupSearchHits,
  isTooShort,
  type SearchNames,
  type SearchRow,
  searchAuthorName,
  searchRows,
  searchScreenNote,
} from './searchRows';

const TYPING_PAUSE_MS = 350;

interface SearchScreenProps {
  readonly gateway: MobileGateway;
  readonly selfUserId: string | null;
  readonly initialQuery?: string;
  readonly onBack: () => void;
  /** Opens the conversation, which then scrolls to the message. */
  readonly onOpenHit: (tag: NotificationTag) => void;
}

/** Searches all messages that the person can read. The server does the searching. */
export function SearchScreen({ gateway, selfUserId, initialQuery, onBack, onOpenHit }: SearchScreenProps) {
  const { draft, setDraft, searchNow, search } = useSearch(gateway, initialQuery);
  const { status, results, truncated, query: settled } = search;
  const names = useSearchNames(gateway, selfUserId);
  const today = useMidnightRefresh();
  const shown = status === 'done' && !isTooShort(draft) ? results : null;
  const rows = useMemo(() => searchRows(groupSearchHits(shown ?? [], names)), [shown, names]);

  useEffect(() => {
    if (shown && shown.length > 0) announce(`${plural(shown.length, 'message')} found`);
  }, [shown]);

  const latestOpen = useLatest(onOpenHit);
  const open = useCallback(
    (hit: SearchHit, tag: NotificationTag) => {
      gateway.chat(hit.place).landOn(hit.messageId);
      latestOpen.current(tag);
    },
    [gateway, latestOpen],
  );
  const drawRow = useCallback(
    (item: SearchRow) =>
      item.kind === 'head' ? (
        <SearchHeadRow group={item.group} />
      ) : (
        <SearchHitRow
          group={item.group}
          hit={item.hit}
          author={searchAuthorName(item.hit, names)}
          settled={settled}
          today={today}
          onOpen={open}
        />
      ),
    [names, settled, today, open],
  );

  const note = searchScreenNote({ draft, status, results, truncated, settled });
  return (
    <View style={styles.screen}>
      <SearchBar text={draft} onChange={setDraft} onSubmit={searchNow} onBack={onBack} />
      <View aria-live="polite">
        {note !== null && <Text style={styles.note}>{note}</Text>}
        {status === 'unreachable' && note === null && (
          <Pressable role="button" aria-label="Try the search again" onPress={searchNow} style={styles.retry}>
            <Text style={styles.retryText}>Couldn't reach the server. Tap to try again.</Text>
          </Pressable>
        )}
      </View>
      <RowList
        name="search"
        rows={rows}
        rowHeight={44}
        keyOf={(row) => row.key}
        drawRow={drawRow}
        // Not `keyboardDismissMode`: when the results change under a typing person, the list scrolls by itself.
        onTouchMove={systemKeyboard.dismiss}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={styles.list}
      />
    </View>
  );
}

/** Searches while the person types: the first time at once, later when they pause. */
function useSearch(gateway: MobileGateway, initialQuery: string | undefined) {
  const search = useGatewayValue(gateway, (g) => g.search);
  const { status, query } = search;
  const [draft, setDraft] = useState(initialQuery ?? query);
  const searchNow = useCallback(() => void gateway.search.search(draft), [gateway, draft]);
  useEffect(() => {
    const text = draft.trim();
    if (text === query) return;
    if (status === 'idle' && text.length >= MIN_SEARCH_QUERY_LEN) searchNow();
    else return systemClock.setTimer(TYPING_PAUSE_MS, searchNow);
  }, [draft, status, query, searchNow]);
  return { draft, setDraft, searchNow, search };
}

function useSearchNames(gateway: MobileGateway, selfUserId: string | null): SearchNames {
  const friends = useGatewayValue(gateway, (g) => g.people.friends);
  const groups = useGatewayValue(gateway, (g) => g.groups.all);
  const communities = useGatewayValue(gateway, (g) => g.communities.all);
  const communityRosters = useGatewayValue(gateway, (g) => g.communities.rosters);
  const blockedIds = useGatewayValue(gateway, (g) => g.people.blockedIds);
  return useMemo(
    () => ({ selfId: selfUserId ?? '', friends, groups, communities, communityRosters, blockedIds }),
    [selfUserId, friends, groups, communities, communityRosters, blockedIds],
  );
}

interface SearchBarProps {
  readonly text: string;
  readonly onChange: (text: string) => void;
  readonly onSubmit: () => void;
  readonly onBack: () => void;
}

function SearchBar({ text, onChange, onSubmit, onBack }: SearchBarProps) {
  const { top } = useSafeInsets();
  return (
    <View style={[styles.bar, { paddingTop: top + space.sm }]}>
      <IconButton
        name="back"
        variant="plain"
        glyphSize={iconSize.lg}
        accessibilityLabel="Close search"
        onPress={onBack}
      />
      <View style={styles.field}>
        <SearchField
          placeholder="Search all your messages"
          spoken="Search all messages"
          value={text}
          onChange={onChange}
          onSubmit={onSubmit}
          maxLength={MAX_SEARCH_QUERY_LEN}
          // Coming back from a message that was found, the keyboard would cover the others.
          autoFocus={text === ''}
        />
      </View>
    </View>
  );
}

const styles = createStyles({
  screen: { flex: 1, backgroundColor: colors.bg },
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.xs,
    paddingLeft: space.sm,
    paddingRight: space.lg,
    paddingBottom: space.sm,
  },
  field: { flex: 1, minWidth: 0 },
  note: {
    color: colors.textDim,
    fontSize: typeScale.body,
    lineHeight: 19,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
  },
  retry: { minHeight: touch.min, justifyContent: 'center', paddingHorizontal: space.lg },
  retryText: { color: colors.warning, fontSize: typeScale.bodyLg, textDecorationLine: 'underline' },
  list: { paddingBottom: space.xl },
});
