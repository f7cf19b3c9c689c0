import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { secretVerifyText } from '../../../secretchat/texts/contacts';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetHead } from '../../overlays/SheetHead';
import { ScannerWindow } from '../../people/ScannerWindow';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { SecretCodeQr } from '../linking/SecretCodeQr';
import type { SecretIdentity } from '../types';

const QR_SIZE = 196;

interface SecretVerifySheetProps {
  readonly userId: string;
  readonly name: string;
  readonly contacts: SecretIdentity['controller']['contacts'];
  /** The friend's keys have changed. */
  readonly isNew?: boolean;
  readonly onClose: () => void;
}

/** Two people who are together scan each other's codes, or compare numbers. */
export function SecretVerifySheet({ userId, name, contacts, isNew, onClose }: SecretVerifySheetProps) {
  const text = secretVerifyText(name, isNew);
  const qr = useCodeOnce(() => contacts.safetyQr(userId));
  const [scanning, setScanning] = useState(false);
  const [checking, setChecking] = useState(false);
  const [result, setResult] = useState<'verified' | 'mismatch' | null>(null);

  async function scanned(code: string): Promise<void> {
    setScanning(false);
    setChecking(true);
    const verdict = await contacts.verifyByScan(userId, code).catch(() => 'mismatch' as const);
    if (verdict !== 'declined') setResult(verdict);
    setChecking(false);
  }

  return (
    <BottomSheet scrollable accessibilityLabel={text.title} onClose={onClose}>
      <SheetHead title={text.title} hint={qr === null ? text.unavailable : text.show} />
      <View style={styles.body}>
        {qr && <SecretCodeQr value={qr} label={text.yourCode} size={QR_SIZE} />}
        <View aria-live="polite">
          {result && (
            <Text style={[styles.result, result === 'mismatch' && styles.mismatch]}>{text[result]}</Text>
          )}
        </View>
        {qr !== null && <ActionButton label={text.scan} busy={checking} onPress={() => setScanning(true)} />}
        <ActionButton
          tone="quiet"
          label={text.compare}
          onPress={() => {
            // The numbers are shown in an alert, which this sheet would cover.
            onClose();
            void (isNew ? contacts.acceptChange(userId) : contacts.setVerified(userId, true));
          }}
        />
      </View>
      {scanning && (
        <ScannerWindow
          copy={{ title: text.scan, hint: text.scanHint, why: text.scanWhy, back: text.close }}
          onScanned={(code) => void scanned(code)}
          onClose={() => setScanning(false)}
        />
      )}
    </BottomSheet>
  );
}

/** Undefined while the code is loading. */
function useCodeOnce(load: () => Promise<string | null>): string | null | undefined {
  const [code, setCode] = useState<string | null>();
  const [first] = useState(() => load);
  useEffect(() => {
    let isOpen = true;
    const take = (loaded: string | null) => {
      if (isOpen) setCode(loaded);
    };
    first().then(take, () => take(null));
    return () => {
      isOpen = false;
    };
  }, [first]);
  return code;
}

const styles = createStyles({
  body: { gap: space.md, paddingHorizontal: space.md },
  result: { color: colors.text, fontSize: typeScale.body, lineHeight: 18 },
  mismatch: { color: colors.dangerText },
});
