import { useEffect, useRef, useState } from 'react';
import { ScrollView, View } from 'react-native';
import { MESH_PROTOCOL } from '../../../calls/mesh/protocol';
import { usePhone } from '../../../phone/usePhone';
import { useStore } from '../../../state/hooks/useStore';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { ScreenWindow } from '../../overlays/ScreenWindow';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, MONOSPACE, space, typeScale } from '../../theme';
import { MediaProbe } from './MediaProbe';
import { createProbeRun } from './probeRun';

/** These verdicts describe how the device behaves; all others are faults. */
const GOOD = /FIXED|REPRODUCED|native association/;

/** Tests by hand what calls rely on. Opened by a long press on the version on the "About" page. */
export function ProbeScreen({ onClose }: { readonly onClose: () => void }) {
  const inCall = useStore(usePhone().calls.call, ({ phase }) => phase !== 'idle');
  const { bottom } = useSafeInsets();
  const [probe] = useState(createProbeRun);
  useEffect(() => probe.end, [probe]);
  const { status, lines, verdicts } = useStore(probe);
  const running = status === 'running';
  const scroller = useRef<ScrollView>(null);
  return (
    <ScreenWindow label="Diagnostics" onClose={onClose}>
      <View style={[styles.screen, { paddingBottom: bottom + space.lg }]}>
        <Text role="heading" style={styles.title}>
          m-line adopt probe
        </Text>
        <Text style={styles.line}>mesh protocol v{MESH_PROTOCOL}</Text>
        <ActionButton
          label={running ? 'probe running…' : 'Run m-line adopt probe'}
          busy={running}
          onPress={() => void probe.start()}
        />
        <MediaProbe inCall={inCall} />
        <ActionButton tone="quiet" label="Close" onPress={onClose} />
        {verdicts.map(({ scenario, verdict }) => (
          <Text key={scenario} style={[styles.verdict, GOOD.test(verdict) ? styles.good : styles.bad]}>
            {scenario}: {verdict}
          </Text>
        ))}
        {lines.length > 0 && (
          <ScrollView
            ref={scroller}
            style={styles.log}
            onContentSizeChange={() => scroller.current?.scrollToEnd({ animated: false })}
          >
            <Text style={styles.logLine}>{lines.join('\n')}</Text>
          </ScrollView>
        )}
      </View>
    </ScreenWindow>
  );
}

const styles = createStyles({
  screen: { flex: 1, minHeight: 0, alignItems: 'center', gap: space.md, padding: space.lg },
  title: { color: colors.text, fontSize: 24, fontWeight: '700' },
  line: { color: colors.textDim, fontSize: typeScale.bodyLg },
  verdict: { alignSelf: 'stretch', fontFamily: MONOSPACE, fontSize: typeScale.micro },
  good: { color: '#4ade80' },
  bad: { color: '#f87171' },
  log: { flex: 1, alignSelf: 'stretch' },
  logLine: { color: '#9aa0a8', fontFamily: MONOSPACE, fontSize: typeScale.badge },
});
