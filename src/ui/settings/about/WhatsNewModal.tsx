import { ScrollView, View } from 'react-native';
import { column } from '../../column';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { ScreenWindow } from '../../overlays/ScreenWindow';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { MessageMarkdown } from '../../thread/body/MessageMarkdown';
import { parseWhatsNewSection } from './releaseNotes';
import notes from './releases.md?raw';

const entries = parseWhatsNewSection(notes, 'Mobile releases');

export const hasWhatsNew = entries.length > 0;

export function WhatsNewModal({ onClose }: { readonly onClose: () => void }) {
  const { bottom } = useSafeInsets();
  return (
    <ScreenWindow label="What's new" onClose={onClose}>
      <View style={styles.header}>
        <Text role="heading" style={styles.title}>
          What's new
        </Text>
        <IconButton name="close" variant="plain" accessibilityLabel="Close what's new" onPress={onClose} />
      </View>
      <ScrollView
        style={column.scroller}
        contentContainerStyle={[column.content, styles.list, { paddingBottom: bottom + 32 }]}
      >
        {entries.map(({ version, date, body }) => (
          <View key={version} style={styles.card}>
            <View style={styles.line}>
              <Text role="heading" style={styles.version}>
                {version}
              </Text>
              <Text style={styles.date}>{date}</Text>
            </View>
            <MessageMarkdown body={body} />
          </View>
        ))}
      </ScrollView>
    </ScreenWindow>
  );
}

const styles = createStyles({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingVertical: space.sm,
    paddingLeft: space.lg,
    paddingRight: space.sm,
  },
  title: { flex: 1, color: colors.text, fontSize: 20, fontWeight: '700' },
  list: {
    gap: space.md,
    paddingHorizontal: space.lg,
    paddingTop: space.sm,
  },
  card: { gap: space.sm, padding: space.lg, borderRadius: 12, backgroundColor: colors.bgElevated },
  line: { flexDirection: 'row', alignItems: 'baseline', gap: space.sm },
  version: { color: colors.text, fontSize: 18, fontWeight: '700' },
  date: { color: colors.textFaint, fontSize: typeScale.meta },
});
