import { useState } from 'react';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { openApprovalScanner } from '../linking/approvalSurface';
import type { SecretPart } from './parts';
import { TypeCodeSheet } from './TypeCodeSheet';

const TEXT = secretPaneText.approve;

/**
 * Starts the approval of another device. Its progress is shown over the app, since the person may have left this page.
 */
export function ApproveDevice({ secret: { controller }, busy, act }: SecretPart) {
  const [typing, setTyping] = useState(false);
  const approve = (code: string) =>
    void act(async () => {
      await controller.approving.approve({ kind: 'code', code });
      return null;
    });
  return (
    <SettingsSection title={TEXT.title}>
      <SettingsNote>{TEXT.hint}</SettingsNote>
      <SettingsAction label={TEXT.scan} disabled={busy} onPress={openApprovalScanner} />
      <SettingsAction label={TEXT.type} disabled={busy} onPress={() => setTyping(true)} />
      {typing && <TypeCodeSheet onClose={() => setTyping(false)} onApprove={approve} />}
    </SettingsSection>
  );
}
