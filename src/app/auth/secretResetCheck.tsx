import { useEffect, useState } from 'react';
import { Pressable, View } from 'react-native';
import { appState } from '../../platform/appState';
import { log } from '../../platform/log';
import { secretPendingResetBanner } from '../../secretchat/texts/resets';
import { useMinute } from '../../state/hooks/useMinute';
import { HitArea } from '../../ui/controls/HitArea';
import { createStyles } from '../../ui/createStyles';
import { Text } from '../../ui/Text';
import { colors, radius, space, typeScale } from '../../ui/theme';
import { type PendingSecretReset, type SecretResets, secretResetsAt } from './secretResets';

type Veto = 'cancelling' | 'cancelled' | 'failed';

interface SignedOutResetCheck {
  readonly pending: readonly PendingSecretReset[];
  /** The last check got no answer for at least one account. */
  readonly unchecked: boolean;
  /** What became of vetoes sent from here, by the ids of their resets; these stay in `pending` until the next check. */
  readonly vetoes: ReadonlyMap<string, Veto>;
  veto(reset: PendingSecretReset): void;
}

type Found = Pick<SignedOutResetCheck, 'pending' | 'unchecked'>;

const NOTHING: Found = { pending: [], unchecked: false };
const NONE: ReadonlyMap<string, Veto> = new Map();

/** Checks one account after another. A check that fails counts as unanswered and doesn't stop the others. */
async function findPendingResets(resets: SecretResets): Promise<Found> {
  const pending: PendingSecretReset[] = [];
  let unchecked = false;
  for (const userId of await resets.accounts()) {
    const answer = await resets.check(userId).catch(() => ({ kind: 'unknown' }) as const);
    if (answer.kind === 'pending') {
      pending.push({ userId, resetId: answer.resetId, landsAt: answer.landsAt });
    } else if (answer.kind === 'unknown') unchecked = true;
  }
  return { pending, unchecked };
}

/** Looks for resets when the screen is shown, and each time the app comes back to the foreground. */
export function useSignedOutResetCheck(
  serverUrl: string,
  open: (serverUrl: string) => SecretResets = secretResetsAt,
): SignedOutResetCheck {
  const [found, setFound] = useState(NOTHING);
  const [vetoes, setVetoes] = useState(NONE);
  useEffect(() => {
    const resets = open(serverUrl);
    let running = false;
    let ended = false;
    const run = async () => {
      if (running) return;
      running = true;
      try {
        const next = await findPendingResets(resets);
        if (!ended) setFound(next);
      } catch (error) {
        log.warn('[secret] could not look for resets', error);
      } finally {
        running = false;
      }
    };
    void run();
    const off = appState.onChange((phase) => {
      if (phase === 'active') void run();
    });
    return () => {
      ended = true;
      off();
      setFound(NOTHING);
    };
  }, [serverUrl, open]);
  return {
    ...found,
    vetoes,
    async veto(reset) {
      const note = (veto: Veto) => setVetoes((all) => new Map(all).set(reset.resetId, veto));
      note('cancelling');
      const isStopped = await open(serverUrl)
        .veto(reset)
        .catch(() => false);
      note(isStopped ? 'cancelled' : 'failed');
    },
  };
}

interface SecretResetBannerProps {
  landsAt: number;
  veto: Veto | undefined;
  onCancel: () => void;
}

export function SecretResetBanner({ landsAt, veto, onCancel }: SecretResetBannerProps) {
  const texts = secretPendingResetBanner(landsAt, useMinute());
  const cancelling = veto === 'cancelling';
  return (
    <View role="alert" style={styles.banner}>
      <Text style={styles.text}>
        {veto === 'cancelled' || veto === 'failed' ? texts[veto] : texts.message}
      </Text>
      {veto !== 'cancelled' && (
        <Pressable role="button" disabled={cancelling} onPress={onCancel}>
          <HitArea y={space.md} />
          <Text style={styles.button}>{cancelling ? texts.cancelling : texts.cancel}</Text>
        </Pressable>
      )}
    </View>
  );
}

const styles = createStyles({
  banner: {
    gap: space.sm,
    padding: space.md,
    borderWidth: 1,
    borderColor: colors.warning,
    borderRadius: radius.sm,
  },
  text: { color: colors.warning, fontSize: typeScale.body, lineHeight: 19 },
  button: { color: colors.accentText, fontSize: typeScale.bodyLg, fontWeight: '700' },
});
