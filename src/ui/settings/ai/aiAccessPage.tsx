import { useEffect, useMemo } from 'react';
import type { AiToken } from '../../../gateway/ai/records';
import { aiPlaceChoices } from '../../../gateway/ai/views';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { useMinute } from '../../../state/hooks/useMinute';
import { useStore } from '../../../state/hooks/useStore';
import { plural } from '../../../vocabulary/plural';
import type { Settings } from '../settings';
import type { SettingsPage } from '../settingsPage';
import { useSettings } from '../useSettings';
import { AiAccessPanel, type AiAccessSettings } from './AiAccessPanel';

/** Null if the server doesn't support limits of tokens. */
function useAiAccessSettings(): AiAccessSettings | null {
  const { gateway, session } = useSettings().phone;
  const offered = useGatewayValue(gateway, (g) => g.features.aiSettings === true);
  const reach = useGatewayValue(gateway, (g) => g.features.aiReach === true);
  const friends = useGatewayValue(gateway, (g) => g.people.friends);
  const groups = useGatewayValue(gateway, (g) => g.groups.all);
  const communities = useGatewayValue(gateway, (g) => g.communities.all);
  const selfId = useStore(session, ({ self }) => self?.id ?? null);
  const places = useMemo(() => aiPlaceChoices(groups, communities, selfId), [groups, communities, selfId]);
  return useMemo(() => (offered ? { friends, places, reach } : null), [offered, friends, places, reach]);
}

function AiAccessSection() {
  const { gateway, session } = useSettings().phone;
  const ai = useGatewayValue(gateway, (g) => g.ai);
  const connected = useGatewayValue(gateway, (g) => g.authed);
  const serverUrl = useStore(session, (now) => now.serverUrl);
  const settings = useAiAccessSettings();
  const hasSettings = settings !== null;
  const hasReach = settings?.reach === true;
  useEffect(() => {
    gateway.ai.requestAiTokens();
    // Leaving the page discards a secret that it still shows.
    return () => gateway.ai.releaseAiTokens();
  }, [gateway]);
  useEffect(() => {
    if (!hasSettings) return;
    gateway.ai.requestAiActivity();
    return () => gateway.ai.releaseAiActivity();
  }, [gateway, hasSettings]);
  useEffect(() => {
    if (!hasReach) return;
    gateway.ai.requestAiReach();
    return () => gateway.ai.releaseAiReach();
  }, [gateway, hasReach]);
  return (
    <AiAccessPanel
      ai={ai}
      serverUrl={serverUrl}
      settings={settings}
      connected={connected}
      now={useMinute()}
    />
  );
}

/** `tokens` is null while there is no list. */
function aiAccessSummary(tokens: readonly AiToken[] | null): string {
  if (!tokens) return 'Tokens for AI tools that message your friends as you';
  return tokens.length === 0 ? 'No AI tool can send messages for you' : plural(tokens.length, 'token');
}

export const hasAi = ({ phone }: Settings): boolean => phone.gateway.features.aiDms === true;

export const aiAccessPage: SettingsPage = {
  title: 'AI access',
  words: 'token bot assistant claude',
  isOffered: hasAi,
  // A list from before stays: without it, the rows below would move with each short break of the connection.
  summary: ({ phone: { gateway } }) => aiAccessSummary(gateway.ai.aiTokens),
  contents: [],
  Body: AiAccessSection,
};
