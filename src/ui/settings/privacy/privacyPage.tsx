import { useGatewayValue } from '../../../phone/useGatewayValue';
import { useStore } from '../../../state/hooks/useStore';
import { AccountToggle } from '../../controls/settings/AccountToggle';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { AI_MESSAGES, AiPrivacySection } from '../ai/AiPrivacySection';
import { hasAi } from '../ai/aiAccessPage';
import type { SettingsEntry, SettingsPage } from '../settingsPage';
import { useSettings, useSettingsValue } from '../useSettings';

const READ_RECEIPTS: SettingsEntry = { label: 'Send read receipts', words: 'seen read' };
const READ_RECEIPTS_HINT =
  'Friends see when you’ve read their messages, and you see when they’ve read yours. Off, neither of you sees “Seen” (you’ll still see “Delivered”).';
const LAST_SEEN: SettingsEntry = { label: 'Share my last seen', words: 'online presence' };
const LAST_SEEN_HINT =
  'Friends can see when you were last online, and you can see theirs. Off, neither of you sees a last-seen time. It doesn’t hide that you’re online: friends still see your green dot while you’re using Rozerivu.';
const NOT_YET = 'Available once you’re signed in.';

function PrivacySection() {
  const { session, gateway } = useSettings().phone;
  const self = useStore(session, (now) => now.self);
  const receipts = useGatewayValue(gateway, (g) => g.pendingChanges('set-read-receipts').at(-1)?.enabled);
  const lastSeen = useGatewayValue(gateway, (g) => g.pendingChanges('set-share-last-seen').at(-1)?.enabled);
  return (
    <SettingsSection title="Privacy">
      <AccountToggle
        label={READ_RECEIPTS.label}
        hint={self ? READ_RECEIPTS_HINT : NOT_YET}
        value={self?.readReceipts ?? true}
        chosen={receipts}
        disabled={!self}
        onChange={gateway.dms.setReadReceipts}
      />
      <AccountToggle
        label={LAST_SEEN.label}
        hint={self ? LAST_SEEN_HINT : NOT_YET}
        value={self?.shareLastSeen ?? true}
        chosen={lastSeen}
        disabled={!self}
        onChange={gateway.people.setShareLastSeen}
      />
    </SettingsSection>
  );
}

function PrivacyBody() {
  const knowsAi = useSettingsValue(hasAi);
  return (
    <>
      <PrivacySection />
      {knowsAi && <AiPrivacySection />}
    </>
  );
}

export const privacyPage: SettingsPage = {
  title: 'Privacy',
  summary: (settings) =>
    hasAi(settings) ? 'Read receipts, last seen, AI messages' : 'Read receipts and last seen',
  contents: [READ_RECEIPTS, LAST_SEEN, AI_MESSAGES],
  Body: PrivacyBody,
};
