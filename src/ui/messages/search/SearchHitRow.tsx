import { memo } from 'react';
import { Pressable, View } from 'react-native';
import type { SearchHit } from '../../../gateway/chats/searchSync';
import { BLOCKED_MESSAGE } from '../../../vocabulary/chat/previews';
import { coverSpoilers } from '../../../vocabulary/chat/spoilers';
import { railTimeLabel } from '../../../vocabulary/dates/timeLabels';
import { oneLine } from '../../../vocabulary/text';
import { createStyles } from '../../createStyles';
import { Icon, type IconName } from '../../Icon';
import { Text, WrittenText } from '../../Text';
import { chipTones, colors, iconSize, radius, space, typeScale } from '../../theme';
import { type HitGroup, searchSnippet } from './searchRows';

const ICONS: Record<HitGroup['kind'], IconName> = { dm: 'chat', group: 'friends', channel: 'hash' };

/** The name of a conversation, above its hits. */
export const SearchHeadRow = memo(function SearchHeadRow({ group }: { readonly group: HitGroup }) {
  return (
    <View style={styles.head}>
      <Icon name={ICONS[group.kind]} size={iconSize.marker} color={colors.textFaint} />
      <Text role="heading" numberOfLines={1} style={styles.headLabel}>
        {group.label}
      </Text>
    </View>
  );
});

interface SearchHitRowProps {
  readonly group: HitGroup;
  readonly hit: SearchHit;
  /** Null for a blocked person, whose name and words are hidden. */
  readonly author: string | null;
  /** The query that the hits belong to. */
  readonly settled: string;
  /** The last midnight. */
  readonly today: number;
  readonly onOpen: (hit: SearchHit, tag: string) => void;
}

export const SearchHitRow = memo(function SearchHitRow({
  group: { label, tag },
  hit,
  author,
  settled,
  today,
  onOpen,
}: SearchHitRowProps) {
  // The server sends whole texts here, so "a || b" hides nothing.
  const body = author === null ? BLOCKED_MESSAGE : coverSpoilers(hit.body, Number.POSITIVE_INFINITY);
  const { before, match, after } = searchSnippet(body, author === null ? '' : settled);
  const spoken = author === null ? `${body} in ${label}` : `${author} in ${label}: ${body}`;
  const closed = tag === null;
  return (
    <Pressable
      nativeID={`hit-${hit.messageId}`}
      role="button"
      aria-label={closed ? `${spoken} — can't open, this conversation isn't among yours` : spoken}
      aria-disabled={closed}
      disabled={closed}
      onPress={() => tag !== null && onOpen(hit, tag)}
      style={({ pressed }) => [styles.hit, pressed && styles.held]}
    >
      <Text numberOfLines={2} style={styles.origin}>
        {author !== null && <Text style={styles.author}>{`${author} · `}</Text>}
        {railTimeLabel(hit.ts, today)}
      </Text>
      <WrittenText numberOfLines={3} style={[styles.body, (closed || author === null) && styles.bodyFaint]}>
        {oneLine(before)}
        {match !== '' && <WrittenText style={styles.match}>{oneLine(match)}</WrittenText>}
        {oneLine(after)}
      </WrittenText>
      {closed && <Text style={styles.closed}>Can't open — not among your conversations</Text>}
    </Pressable>
  );
});

const styles = createStyles({
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.lg,
    paddingTop: space.lg,
    paddingBottom: space.xs,
  },
  headLabel: { flexShrink: 1, color: colors.textDim, fontSize: typeScale.body, fontWeight: '700' },
  hit: {
    gap: 3,
    marginHorizontal: space.sm,
    paddingHorizontal: space.sm,
    paddingVertical: 10,
    borderRadius: radius.md,
  },
  held: { backgroundColor: colors.bgElevated },
  origin: { color: colors.textFaint, fontSize: typeScale.meta },
  author: { color: colors.textDim, fontWeight: '600' },
  body: { color: colors.text, fontSize: typeScale.bodyLg, lineHeight: 20 },
  bodyFaint: { color: colors.textFaint },
  match: { fontWeight: '700', backgroundColor: chipTones.accent.bg, color: colors.accentText },
  closed: { color: colors.textFaint, fontSize: typeScale.meta, fontStyle: 'italic' },
});
