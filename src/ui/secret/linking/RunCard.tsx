import { View } from 'react-native';
import type { SecretRun } from '../../../secretchat/sync/syncState';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, MONOSPACE, space, typeScale } from '../../theme';
import { type RunText, secretRunText } from './runText';
import { SecretCodeQr } from './SecretCodeQr';

const TEXT = secretPaneText.run;

const TITLE_COLORS: Readonly<Record<NonNullable<RunText['tone']>, string>> = {
  ok: colors.successText,
  warn: colors.text,
  error: colors.dangerText,
};

interface RunCardProps {
  readonly run: SecretRun;
  readonly onCancel: () => void;
  readonly cancellable?: boolean;
}

const Numbers = ({ label, numbers }: { readonly label: string; readonly numbers?: readonly string[] }) =>
  numbers ? (
    <Text style={styles.detail}>
      {/* The numbers get a line of their own, so that they are easy to compare. */}
      {label}
      {'\n'}
      <Text style={styles.numbers}>{numbers.join('  ')}</Text>
    </Text>
  ) : null;

/** Shows the state of a run, with its code and the numbers to compare. */
export function RunCard({ run, onCancel, cancellable = true }: RunCardProps) {
  const { title, detail, tone, live } = secretRunText(run);
  return (
    <View style={styles.card}>
      <Text aria-live="polite" style={[styles.title, tone && { color: TITLE_COLORS[tone] }]}>
        {title}
      </Text>
      {detail && <Text style={styles.detail}>{detail}</Text>}
      {run.role === 'newcomer' ? (
        <>
          {live && run.code && (
            <Text selectable={false} style={styles.code}>
              {run.code}
            </Text>
          )}
          {live && run.code && run.qr && (
            <SecretCodeQr value={run.qr} label="Approval code as a QR code" size={140} />
          )}
          <Numbers label={TEXT.ownNumbers} numbers={run.fingerprint} />
          <Numbers label={TEXT.approverNumbers} numbers={run.approverFingerprint} />
        </>
      ) : (
        live && (
          <>
            {run.pairQr && run.phase === 'waiting' && (
              <SecretCodeQr value={run.pairQr} label="Pair code as a QR code" size={200} />
            )}
            {/* A device that scanned the code asks nothing. */}
            {!run.pair && <Numbers label={TEXT.approverOwn} numbers={run.ownFingerprint} />}
          </>
        )
      )}
      {live && cancellable && <ActionButton tone="quiet" label={TEXT.cancel} onPress={onCancel} />}
    </View>
  );
}

const styles = createStyles({
  card: { gap: space.sm, paddingHorizontal: space.lg, paddingVertical: space.md },
  title: { color: colors.text, fontSize: typeScale.title, fontWeight: '700' },
  detail: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
  code: {
    color: colors.text,
    fontFamily: MONOSPACE,
    fontSize: 20,
    fontWeight: '700',
    textAlign: 'center',
    userSelect: 'none',
  },
  numbers: { color: colors.text, fontFamily: MONOSPACE },
});
