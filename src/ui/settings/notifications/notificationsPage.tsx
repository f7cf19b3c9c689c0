import { systemClock } from '../../../platform/clock';
import { log } from '../../../platform/log';
import { systemSettings } from '../../../platform/native/systemSettings';
import { pushProject } from '../../../platform/notifications/pushProject';
import { useMidnightRefresh } from '../../../state/hooks/useMidnightRefresh';
import { useStore } from '../../../state/hooks/useStore';
import { BUSY_PAUSED_LABEL, busyPausedHint } from '../../../vocabulary/people/presence';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import { SettingsValue } from '../../controls/settings/SettingsValue';
import { requestNotifications } from '../../device/permissions';
import type { Settings } from '../settings';
import type { SettingsEntry, SettingsPage } from '../settingsPage';
import { useSettings } from '../useSettings';

const MESSAGES: SettingsEntry = { label: 'Message notifications', words: 'alerts push banner' };
const SOUND: SettingsEntry = {
  label: 'Sound and vibration',
  words: 'ring vibrate',
  isOffered: ({ notificationsBlocked }) => systemSettings.hasNotifications && !notificationsBlocked.get(),
};
const BUSY: SettingsEntry = {
  label: BUSY_PAUSED_LABEL,
  words: 'do not disturb dnd quiet',
  isOffered: ({ phone }) => phone.session.get().self?.notificationsPaused === true,
};

/** Whether people are told of calls and messages even with the app closed. */
const ringsWhenClosed = systemSettings.hasNotifications || pushProject !== null;
const BANNERS = ringsWhenClosed
  ? 'A banner when a message arrives while you’re not in the app.'
  : 'A banner when a message arrives while you use other apps, on a phone for about a minute. Nothing arrives once Rozerivu is closed.';
const BLOCKED_HINT = ringsWhenClosed
  ? 'Calls can’t ring while the app is closed, and messages show no banner. Tap to turn notifications on.'
  : 'Messages show no banner while you’re not in the app. Tap to turn notifications on.';

const openSystemPage = () =>
  void systemSettings
    .openNotifications()
    .catch((error: unknown) => log.warn('[osSettings] could not open notification settings', error));

function BlockedRow() {
  const { phone, lookAtNotifications } = useSettings();
  const allow = async () => {
    if ((await requestNotifications()) === 'denied') {
      phone.notices.showNotice('Allow notifications for Rozerivu in your browser’s settings.');
    }
    lookAtNotifications();
  };
  return systemSettings.hasNotifications ? (
    <SettingsAction
      tone="danger"
      chevron
      label="Android is blocking Rozerivu’s notifications"
      hint={BLOCKED_HINT}
      onPress={openSystemPage}
    />
  ) : (
    <SettingsAction tone="danger" label="Notifications are off" hint={BLOCKED_HINT} onPress={allow} />
  );
}

function BusyPausedRow({ until }: { readonly until: number | undefined }) {
  // The hint names the end relative to today, so it changes at midnight.
  useMidnightRefresh();
  return (
    <SettingsValue
      label={BUSY.label}
      hint={busyPausedHint(until, systemClock.now())}
      value="Busy"
      valueTone="warn"
    />
  );
}

function NotificationsSection() {
  const { phone, notificationsBlocked } = useSettings();
  const blocked = useStore(notificationsBlocked);
  const self = useStore(phone.session, (now) => now.self);
  const { messageNotifications } = useStore(phone.prefs);
  return (
    <SettingsSection title="Notifications">
      {blocked && <BlockedRow />}
      {self?.notificationsPaused && <BusyPausedRow until={self.busyUntil} />}
      <SettingsToggle
        label={MESSAGES.label}
        hint={ringsWhenClosed && !blocked ? `${BANNERS} Calls always ring.` : BANNERS}
        value={messageNotifications}
        onChange={(on) => phone.prefs.set('messageNotifications', on)}
      />
      {systemSettings.hasNotifications && !blocked && (
        <SettingsAction
          chevron
          label={SOUND.label}
          hint="Android’s own notification settings for Rozerivu."
          onPress={openSystemPage}
        />
      )}
    </SettingsSection>
  );
}

function summary({ phone, notificationsBlocked }: Settings): string {
  if (notificationsBlocked.get())
    return systemSettings.hasNotifications ? 'Blocked in Android settings' : 'Notifications are off';
  if (phone.session.get().self?.notificationsPaused) return 'Paused while you’re busy';
  if (!phone.prefs.get().messageNotifications) return 'Message notifications are off';
  return systemSettings.hasNotifications ? 'Messages, sound and vibration' : 'Message notifications are on';
}

export const notificationsPage: SettingsPage = {
  title: 'Notifications',
  summary,
  contents: [MESSAGES, SOUND, BUSY],
  Body: NotificationsSection,
};
