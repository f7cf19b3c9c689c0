import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import type { RequestTone, SentencePart } from '../../../time/leave/leaveTexts';
import { createStyles } from '../../createStyles';
import { Text, WrittenText } from '../../Text';
import { type ChipTone, chipTones, colors, radius, space, typeScale } from '../../theme';
import { HintLine } from '../kit/HintLine';
import { LiveRegion } from '../kit/LiveRegion';
import { Sentence } from '../kit/Sentence';
import { Why } from '../kit/Why';

const STATE_TONES: ReadonlyMap<string, ChipTone> = new Map([
  ['pending', 'warn'],
  ['approved', 'ok'],
  ['declined', 'danger'],
]);
const TONE_COLORS: Partial<Record<RequestTone, string>> = {
  overdue: colors.warning,
  muted: colors.textFaint,
  unknown: colors.textFaint,
};

interface RequestRowProps {
  readonly title: string;
  readonly chip: string;
  readonly state: string;
  readonly when: string;
  readonly status: { readonly tone: RequestTone; readonly parts: readonly SentencePart[] };
  readonly note: string | undefined;
  readonly error: string | null;
  readonly children?: ReactNode;
}

/** One of the member's own requests. */
export function RequestRow(props: RequestRowProps) {
  const { title, chip, state, when, status, note, error, children } = props;
  const { fg, bg } = chipTones[STATE_TONES.get(state) ?? 'neutral'];
  return (
    <View style={styles.row}>
      <View style={styles.head}>
        <Text style={[styles.title, status.tone === 'muted' && styles.muted]}>{title}</Text>
        <View style={[styles.chip, { backgroundColor: bg }]}>
          <Text style={[styles.chipText, { color: fg }]}>{chip}</Text>
        </View>
      </View>
      {when !== '' && <HintLine>{when}</HintLine>}
      <Sentence parts={status.parts} style={{ color: TONE_COLORS[status.tone] ?? colors.text }} />
      {note && <WrittenText style={styles.note}>{`“${note}”`}</WrittenText>}
      <LiveRegion assertive>{error !== null && <Why>{error}</Why>}</LiveRegion>
      {children}
    </View>
  );
}

const styles = createStyles({
  row: {
    gap: space.xs,
    paddingVertical: space.md,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
  },
  head: { flexDirection: 'row', alignItems: 'flex-start', gap: space.md },
  title: {
    flex: 1,
    minWidth: 0,
    color: colors.text,
    fontSize: typeScale.title,
    fontWeight: '600',
    lineHeight: 21,
  },
  muted: { color: colors.textDim },
  chip: { paddingHorizontal: space.sm, paddingVertical: 2, borderRadius: radius.pill },
  chipText: { fontSize: typeScale.meta, fontWeight: '600' },
  note: { color: colors.textFaint, fontSize: typeScale.body, fontStyle: 'italic', lineHeight: 18 },
});
