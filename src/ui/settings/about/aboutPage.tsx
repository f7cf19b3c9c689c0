import { useState } from 'react';
import { describeCheckResult, installedVersionCode } from '../../../account/native/selfUpdateCore';
import { serverEndpointIsNonAscii, serverEndpointLabel } from '../../../account/session/serverLabels';
import { ota } from '../../../platform/native/ota';
import { useStore } from '../../../state/hooks/useStore';
import { lazyCode } from '../../../state/lazyCode';
import { version } from '../../../vocabulary/config';
import { numericDate } from '../../../vocabulary/dates/timeLabels';
import { LazyScreen } from '../../controls/LazyScreen';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import { SettingsTrailing } from '../../controls/settings/SettingsTrailing';
import { SettingsValue } from '../../controls/settings/SettingsValue';
import { colors } from '../../theme';
import type { SettingsEntry, SettingsPage } from '../settingsPage';
import { useSettings } from '../useSettings';
import { hasWhatsNew, WhatsNewModal } from './WhatsNewModal';

const probeScreen = lazyCode(() => import('../../calls/probe/ProbeScreen'));

/** A web page is up to date after each load; only an installed package has to be replaced. */
const isPackage = () => installedVersionCode() !== null;

const APPLY: SettingsEntry = {
  label: 'Apply updates while open',
  words: 'ota update',
  isOffered: () => ota.enabled,
};
const DOWNLOAD: SettingsEntry = {
  label: 'Download new versions automatically',
  words: 'apk update install',
  isOffered: isPackage,
};
const WIFI: SettingsEntry = {
  label: 'Only on Wi-Fi',
  words: 'wifi mobile data update',
  isOffered: isPackage,
};
const CHECK: SettingsEntry = { label: 'Check for updates', words: 'update version', isOffered: isPackage };
const SERVER: SettingsEntry = { label: 'Server address', words: 'url host connect' };
const VERSION: SettingsEntry = { label: 'Version', words: 'build number' };
const WHATS_NEW: SettingsEntry = {
  label: 'What’s new',
  words: 'whats new changes release notes',
  isOffered: () => hasWhatsNew,
};

function CheckRow() {
  const { phone, updateCheck } = useSettings();
  const { checking, result } = useStore(updateCheck);
  const available = useStore(phone.selfUpdate, (update) => update.available);
  const { ok, short } = describeCheckResult(result ?? null);
  return (
    <SettingsAction
      label={checking ? 'Checking…' : CHECK.label}
      busy={checking}
      trailing={
        result !== undefined && !available ? (
          <SettingsTrailing spoken color={ok ? colors.successText : colors.dangerText}>
            {ok ? `✓ ${short}` : short}
          </SettingsTrailing>
        ) : undefined
      }
      onPress={updateCheck.run}
    />
  );
}

function UpdatesSection() {
  const { prefs } = useSettings().phone;
  const { otaApplyWhileOpen, autoDownloadApk, autoDownloadApkWifiOnly } = useStore(prefs);
  if (!ota.enabled && !isPackage()) return null;
  return (
    <SettingsSection title="Updates">
      {ota.enabled && (
        <SettingsToggle
          label={APPLY.label}
          hint="Small updates take effect as soon as they arrive. Off waits until the next time you open Rozerivu."
          value={otaApplyWhileOpen}
          onChange={(on) => prefs.set('otaApplyWhileOpen', on)}
        />
      )}
      {isPackage() && (
        <>
          <SettingsToggle
            label={DOWNLOAD.label}
            hint="A full new version is about 60 MB. Installing it is still one tap."
            value={autoDownloadApk}
            onChange={(on) => prefs.set('autoDownloadApk', on)}
          />
          <SettingsToggle
            label={WIFI.label}
            hint="Off lets them use mobile data too."
            value={autoDownloadApkWifiOnly}
            disabled={!autoDownloadApk}
            onChange={(on) => prefs.set('autoDownloadApkWifiOnly', on)}
          />
          <CheckRow />
        </>
      )}
    </SettingsSection>
  );
}

function AboutSection() {
  const serverUrl = useStore(useSettings().phone.session, (now) => now.serverUrl);
  const [reading, setReading] = useState(false);
  const [probing, setProbing] = useState(false);
  const build = installedVersionCode();
  return (
    <SettingsSection title="About">
      <SettingsValue
        label={SERVER.label}
        value={serverEndpointLabel(serverUrl)}
        hint={`${
          serverEndpointIsNonAscii(serverUrl) ? '⚠ This address uses non-English characters. ' : ''
        }Sign out to connect somewhere else.`}
      />
      <SettingsValue
        label={VERSION.label}
        value={build === null ? version : `${version} (${build})`}
        onLongPress={() => setProbing(true)}
      />
      {probing && (
        <LazyScreen from={probeScreen}>
          {({ ProbeScreen }) => <ProbeScreen onClose={() => setProbing(false)} />}
        </LazyScreen>
      )}
      {!ota.embedded && ota.createdAt !== null && (
        <SettingsValue
          label="Latest update"
          value={numericDate(ota.createdAt)}
          hint="The most recent small update this app picked up."
        />
      )}
      {ota.runtimeVersion !== '' && (
        <SettingsValue
          label="Build for small updates"
          value={ota.runtimeVersion}
          hint="Small updates only reach phones on this build. It changes when you install a full new version."
        />
      )}
      {hasWhatsNew && (
        <SettingsAction
          chevron
          label={WHATS_NEW.label}
          hint="What changed in this app, release by release."
          onPress={() => setReading(true)}
        />
      )}
      {reading && <WhatsNewModal onClose={() => setReading(false)} />}
    </SettingsSection>
  );
}

export const aboutPage: SettingsPage = {
  title: 'Updates & about',
  summary: ({ phone }) => (phone.selfUpdate.get().available ? 'An update is ready' : `Version ${version}`),
  contents: [APPLY, DOWNLOAD, WIFI, CHECK, SERVER, VERSION, WHATS_NEW],
  Body: () => (
    <>
      <UpdatesSection />
      <AboutSection />
    </>
  ),
};
