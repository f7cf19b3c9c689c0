import { useState } from 'react';
import { secretThreadText } from '../../../secretchat/texts/thread';
import { useStore } from '../../../state/hooks/useStore';
import type { Friend } from '../../../vocabulary/people/people';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import { createStyles } from '../../createStyles';
import { showAlert } from '../../overlays/alert';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetHead } from '../../overlays/SheetHead';
import { SheetRow } from '../../overlays/SheetRow';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import type { SecretMessages } from '../types';
import { refusalLabel } from './secretPending';

const TEXT = secretThreadText;

interface SecretInfoSheetProps {
  readonly friend: Friend;
  readonly controller: SecretMessages['controller'];
  readonly canPost: boolean;
  readonly onAbout: () => void;
  readonly onClose: () => void;
}

/** Sets whether messages may be forwarded out of the chat, and says what can't be sent in it. */
export function SecretInfoSheet({ friend, controller, canPost, onAbout, onClose }: SecretInfoSheetProps) {
  const { userId, displayName: name } = friend;
  const thread = useStore(controller, ({ byPeer }) => byPeer.get(userId));
  const [busy, setBusy] = useState(false);

  async function allow(isAllowed: boolean): Promise<void> {
    setBusy(true);
    const reason = await controller.sending.setAllowForwardOut(userId, isAllowed);
    setBusy(false);
    if (reason !== null) showAlert(refusalLabel(reason, name));
  }

  const { theyAllow, theyDont, label, hint } = TEXT.forwarding;
  const notes = [
    thread?.peerAllowsOut ? theyAllow(name) : theyDont(name),
    TEXT.unavailable.attachments,
    TEXT.unavailable.long,
  ];
  return (
    <BottomSheet scrollable accessibilityLabel={TEXT.title(name)} onClose={onClose}>
      <SheetHead title={TEXT.title(name)} />
      <SettingsToggle
        label={label}
        hint={hint}
        value={thread?.myAllowsOut ?? false}
        busy={busy}
        disabled={!canPost}
        onChange={(isAllowed) => void allow(isAllowed)}
      />
      {notes.map((note) => (
        <Text key={note} style={styles.note}>
          {note}
        </Text>
      ))}
      <SheetRow icon="lock" label={TEXT.limits.title} onClose={onClose} onPress={onAbout} />
    </BottomSheet>
  );
}

const styles = createStyles({
  note: {
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
    color: colors.textDim,
    fontSize: typeScale.body,
    lineHeight: 18,
  },
});
