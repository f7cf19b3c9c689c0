import { memo } from 'react';
import { View } from 'react-native';
import type { ForwardRecord } from '../../../vocabulary/chat/messages';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { BOT_SPOKEN, BotChip, SmallChip } from '../row/BotChip';
import {
  droppedAttachmentsLabel,
  FORWARD_LABEL,
  forwardSourceChipText,
  forwardSourceWord,
} from './forwarding';

interface ForwardedFromCardProps {
  readonly fwd: ForwardRecord;
  /** The card is on the coloured bubble of an own message. */
  readonly onBubble?: boolean;
}

/** Heads a forwarded message with who wrote it, and where. */
export const ForwardedFromCard = memo(function ForwardedFromCard({
  fwd,
  onBubble = false,
}: ForwardedFromCardProps) {
  const { authorName, authorHandle, authorKind, sourceKind, droppedAttachments = 0 } = fwd;
  const isBot = authorKind === 'bot';
  const word = forwardSourceWord(sourceKind);
  const tone = onBubble ? onBubbleTone : plainTone;
  const spoken = [FORWARD_LABEL, authorName, authorHandle, isBot && BOT_SPOKEN, `in ${word}`];
  return (
    <View style={styles.card}>
      {/* One text, so that it wraps like one in a narrow bubble. */}
      <Text style={[styles.line, tone.faint]}>
        <Text role="img" aria-label={spoken.filter(Boolean).join(' ')}>
          <View style={styles.glyph}>
            <Icon name="forward" size={12} color={tone.faint.color} />
          </View>
          {` ${FORWARD_LABEL} `}
          <Text style={[styles.author, tone.dim]}>{authorName}</Text>
          {authorHandle ? <Text style={styles.handle}>{` ${authorHandle}`}</Text> : null}
          {isBot && ' '}
          {isBot && <BotChip onBubble={onBubble} />}
          {` · ${word} `}
        </Text>
        {sourceKind !== 'dm' && <SourceChip fwd={fwd} onBubble={onBubble} />}
      </Text>
      {droppedAttachments > 0 && (
        <Text style={[styles.dropped, tone.faint]}>{droppedAttachmentsLabel(droppedAttachments)}</Text>
      )}
    </View>
  );
});

function SourceChip({ fwd, onBubble }: { readonly fwd: ForwardRecord; readonly onBubble: boolean }) {
  const name = forwardSourceChipText(fwd);
  const { dim } = onBubble ? onBubbleTone : plainTone;
  return (
    <SmallChip spoken={`source name: ${name}`} onBubble={onBubble} style={styles.source}>
      <Icon name={fwd.sourceKind === 'channel' ? 'hash' : 'friends'} size={10} color={dim.color} />
      <Text numberOfLines={1} style={[styles.sourceName, dim]}>
        {name}
      </Text>
    </SmallChip>
  );
}

const plainTone = { faint: { color: colors.textFaint }, dim: { color: colors.textDim } } as const;
const onBubbleTone = {
  faint: { color: 'rgba(255,255,255,0.78)' },
  dim: { color: 'rgba(255,255,255,0.92)' },
} as const;

const styles = createStyles({
  card: { marginBottom: space.xs },
  line: { fontSize: typeScale.meta, lineHeight: 18 },
  glyph: { transform: [{ translateY: 1.5 }] },
  author: { fontWeight: '700' },
  handle: { fontSize: typeScale.micro },
  source: { gap: 3, maxWidth: 200 },
  sourceName: { flexShrink: 1, fontSize: typeScale.micro, lineHeight: 14 },
  dropped: { fontSize: typeScale.micro, fontStyle: 'italic' },
});
