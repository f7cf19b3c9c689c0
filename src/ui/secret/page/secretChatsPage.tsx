import { useState } from 'react';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { NO_SECRETS, type SecretSyncState } from '../../../secretchat/sync/syncState';
import { recoveryNudgeText } from '../../../secretchat/texts/history';
import { plural } from '../../../vocabulary/plural';
import type { Settings } from '../../settings/settings';
import type { SettingsPage } from '../../settings/settingsPage';
import { useSettings } from '../../settings/useSettings';
import { changesKeys } from '../outcomes';
import { SecretLimitsSheet } from '../SecretLimitsSheet';
import { SecretChatsSection } from './SecretChatsSection';

/** The recovery key is void, and the page offers a new one. */
const needsNewKey = (state: SecretSyncState) => state.nudge === 'dropped' && changesKeys(state);

function secretChatsSummary(state: SecretSyncState): string {
  const { vault, status, vaultError, settingUp } = state;
  if (vaultError !== null) return 'Unavailable on this phone right now';
  if (!vault) return 'Checking this phone…';
  if (vault.kind !== 'certified') {
    if (vault.kind === 'device' && (vault.red || vault.displaced)) return 'This phone needs your attention';
    const isSetUp = !settingUp && (status?.hasIdentity ?? vault.kind === 'device');
    return isSetUp ? 'This phone isn’t approved yet' : 'Not set up yet';
  }
  const approved = `Approved on ${plural(vault.devices.length, 'device')}`;
  if (status?.pendingReset) return `A reset is waiting · ${approved}`;
  return needsNewKey(state) ? recoveryNudgeText.dropped.title : approved;
}

const stateOf = ({ phone }: Settings): SecretSyncState => phone.gateway.secretIdentity.state ?? NO_SECRETS;

/** The secret chats need the person: this phone can't read them, a reset waits, or the recovery key is void. */
export function secretChatsWantYou(settings: Settings): boolean {
  const state = stateOf(settings);
  const { enabled, vault, status, vaultError } = state;
  if (!enabled || !vault || vaultError !== null) return false;
  if (vault.kind === 'certified') return status?.pendingReset !== undefined || needsNewKey(state);
  // If the account has no secret chats, this phone misses nothing.
  return vault.kind === 'device' && (vault.red || vault.displaced || status?.hasIdentity !== false);
}

function Body() {
  const { gateway } = useSettings().phone;
  const secret = useGatewayValue(gateway, (g) => g.secretIdentity);
  const [about, setAbout] = useState(false);
  if (!secret.controller) return null;
  return (
    <>
      <SecretChatsSection secret={secret} onAbout={() => setAbout(true)} />
      {about && <SecretLimitsSheet onClose={() => setAbout(false)} />}
    </>
  );
}

export const secretChatsPage: SettingsPage = {
  title: 'Secret chats',
  words: 'encryption encrypted e2e private keys recovery safety number',
  isOffered: (settings) => stateOf(settings).enabled,
  summary: (settings) => secretChatsSummary(stateOf(settings)),
  contents: [],
  Body,
};
