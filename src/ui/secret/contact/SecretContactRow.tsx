import { useEffect, useState } from 'react';
import { View } from 'react-native';
import type { SecretContactView } from '../../../secretchat/sync/syncState';
import {
  type SecretContactText,
  secretContactText,
  secretRepinText,
} from '../../../secretchat/texts/contacts';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { showAlert } from '../../overlays/alert';
import { Text } from '../../Text';
import { colors, iconSize, space, touch, typeScale } from '../../theme';
import type { SecretIdentity } from '../types';
import { secretErrorText } from '../useSecretAct';
import { SecretVerifySheet } from './SecretVerifySheet';

const UNKNOWN: SecretContactView = { state: 'loading', pin: null };
const TONES = { error: colors.danger, warn: colors.warning } as const;

type ActionKind = NonNullable<SecretContactText['actions']>[number]['kind'];

const textOf = ({ state, reason, pin }: SecretContactView) =>
  secretContactText({
    state,
    reason,
    verified: pin?.verified,
    vouched: pin?.vouched !== undefined,
    linked: pin?.pendingChange?.linked,
    forked: pin?.forked === true,
  });

interface SecretContactRowProps {
  readonly userId: string;
  readonly name: string;
  readonly secret: SecretIdentity;
}

/** The state of a friend's safety number, with the actions that it allows. */
export function SecretContactRow({ userId, name, secret }: SecretContactRowProps) {
  const { state, controller } = secret;
  const isActive = state.enabled && state.vault?.kind === 'certified';
  // biome-ignore lint/correctness/useExhaustiveDependencies: what a broken line left unanswered is asked on the next
  useEffect(() => {
    if (isActive) void controller.contacts.fetch(userId);
  }, [isActive, userId, controller, state.claimed]);
  const [busy, setBusy] = useState(false);
  /** Set while the sheet for comparing safety numbers is open. */
  const [verifying, setVerifying] = useState<{ readonly isNew: boolean }>();
  const now = state.contacts.get(userId) ?? UNKNOWN;
  // What is known stays while the server is asked again: with large letters, the rows below would otherwise move.
  const [known, setKnown] = useState(now);
  if (now.state !== 'loading' && now !== known) setKnown(now);
  const text = isActive ? textOf(known) : undefined;
  if (!text) return null;

  const does: Readonly<Record<ActionKind, () => Promise<void> | void>> = {
    verify: () => setVerifying({ isNew: false }),
    unverify: () => controller.contacts.setVerified(userId, false),
    accept: () => setVerifying({ isNew: true }),
    repin: async () => {
      const refusal = secretRepinText(await controller.contacts.reverify(userId), name);
      if (refusal) showAlert(refusal);
    },
  };
  async function act(kind: ActionKind): Promise<void> {
    setBusy(true);
    try {
      await does[kind]();
    } catch (error) {
      showAlert(secretErrorText(error));
    }
    setBusy(false);
  }

  const { label, detail, tone, actions = [] } = text;
  return (
    <View style={styles.row}>
      <Icon name="lock" size={iconSize.sm} color={tone ? TONES[tone] : colors.textFaint} />
      <View style={styles.texts}>
        <Text style={styles.label}>{label}</Text>
        <Text style={styles.detail}>{detail}</Text>
        <View style={styles.actions}>
          {actions.map((action) => (
            <ActionButton
              key={action.kind}
              tone="plain"
              label={action.label}
              busy={busy}
              onPress={() => void act(action.kind)}
            />
          ))}
        </View>
      </View>
      {verifying && (
        <SecretVerifySheet
          {...verifying}
          userId={userId}
          name={name}
          contacts={controller.contacts}
          onClose={() => setVerifying(undefined)}
        />
      )}
    </View>
  );
}

/** Kept for the texts and a button, as everything below would otherwise move once the safety number is known. */
const ROOM: object = {
  minHeight: `calc(${3 * 17}px * var(--letters, 1) + ${2 * 2 + space.sm + touch.min}px)`,
};

const styles = createStyles({
  row: { flexDirection: 'row', gap: space.md },
  texts: { flex: 1, minWidth: 0, ...ROOM, gap: 2 },
  label: { color: colors.text, fontSize: typeScale.body, fontWeight: '600' },
  detail: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 17 },
  actions: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm, paddingTop: space.sm },
});
