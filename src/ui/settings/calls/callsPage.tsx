import { callAudio } from '../../../platform/sound/callAudio';
import { useStore } from '../../../state/hooks/useStore';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import type { SettingsEntry, SettingsPage } from '../settingsPage';
import { useSettings } from '../useSettings';

const SPEAKER: SettingsEntry = {
  label: 'Start calls on speaker',
  words: 'speakerphone earpiece headset audio',
  isOffered: () => callAudio.canRoute,
};
const ALONE: SettingsEntry = {
  label: 'Leave when the other person hangs up',
  words: 'auto leave alone hang up microphone',
};

function CallsSection() {
  const { prefs } = useSettings().phone;
  const { speakerByDefault, autoLeaveWhenAlone } = useStore(prefs);
  return (
    <SettingsSection>
      {callAudio.canRoute && (
        <SettingsToggle
          label={SPEAKER.label}
          hint="Off starts on a connected headset, or else the earpiece, like a phone call. A video call moves to the speaker unless a headset is connected. You can switch during a call either way."
          value={speakerByDefault}
          onChange={(on) => prefs.set('speakerByDefault', on)}
        />
      )}
      <SettingsToggle
        label={ALONE.label}
        hint="In a call with one friend, Rozerivu hangs up for you a minute after they leave, so your microphone doesn’t stay on and later calls still reach you."
        value={autoLeaveWhenAlone}
        onChange={(on) => prefs.set('autoLeaveWhenAlone', on)}
      />
    </SettingsSection>
  );
}

export const callsPage: SettingsPage = {
  title: 'Calls',
  summary: () =>
    callAudio.canRoute ? 'Speaker, and leaving when you’re alone' : 'Leaving when you’re alone',
  contents: [SPEAKER, ALONE],
  Body: CallsSection,
};
