import { useState } from 'react';
import type { AiToken } from '../../../gateway/ai/records';
import type { AiApi } from '../../../gateway/ai/sync';
import type { AiPlaceChoice } from '../../../gateway/ai/views';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { AI_REACH_LABEL, aiAccessPrivacyPointer, aiPresetCaps } from '../../../vocabulary/aiTexts';
import { dateNear, relativeSince } from '../../../vocabulary/dates/timeLabels';
import type { Friend } from '../../../vocabulary/people/people';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { CANCEL, showAlert } from '../../overlays/alert';
import { NewlyShown } from '../../overlays/NewlyShown';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';
import { SettingsScreen } from '../SettingsScreen';
import { AiReachRows } from './AiReachRows';
import { AiTokenSettingsPanel } from './AiTokenSettingsPanel';
import { CreateTokenForm, NEW_TOKEN } from './CreateTokenForm';
import { RemovedTokensActivity } from './RemovedTokensActivity';
import { TokenReveal } from './TokenReveal';
import { expiryText, useRevocation } from './tokenLimits';

/** What the panel needs in addition if the server supports limits of tokens. */
export interface AiAccessSettings {
  readonly friends: readonly Friend[];
  readonly places: readonly AiPlaceChoice[];
  /** The server lists which friends the person's AI can write to, and forwards requests to the others. */
  readonly reach: boolean;
}

interface AiAccessPanelProps {
  readonly ai: AiApi;
  readonly serverUrl: string;
  readonly settings: AiAccessSettings | null;
  readonly connected: boolean;
  readonly now: number;
}

const PURPOSE = 'Give an AI tool its own token and it can send messages as you to friends who say yes.';
const READS_NOTHING = 'It can’t read anything — not your messages, not their replies.';
const READS_NO_MESSAGES = 'It can’t read your messages or their replies.';

const PROBLEMS: ReadonlyMap<string, string> = new Map([
  ['invalid-name', 'Give the token a name — the tool you will use it in.'],
  ['token-limit', 'You have the most tokens an account may hold. Revoke one you no longer use first.'],
  ['no-such-token', 'That token was already revoked.'],
  [
    'secret-lost',
    'The token was made, but the answer with its secret got lost. Revoke it and create another.',
  ],
  ['timeout', 'The server didn’t answer. Check your connection and tap Create again.'],
]);
const UNKNOWN_PROBLEM = 'The server refused that. Try again.';

const LOAD_PATIENCE_MS = 8000;

const askRevoke = ({ id, name }: AiToken, revoke: (tokenId: string) => void) =>
  showAlert(
    `Revoke “${name}”?`,
    'The AI tool using it is cut off at once. Messages it already sent stay, still marked as sent by AI.',
    [CANCEL, { text: 'Revoke', style: 'destructive', onPress: () => revoke(id) }],
  );

/** The person's AI tokens: made, shown once, limited, watched and taken back. */
export function AiAccessPanel({ ai, serverUrl, settings, connected, now }: AiAccessPanelProps) {
  const { aiTokens, aiTokenProblem } = ai;
  const [openId, setOpenId] = useState<string | null>(null);
  const openToken = settings && aiTokens?.find(({ id }) => id === openId);
  return (
    <>
      <SettingsSection title="Your tokens">
        <SettingsNote>{aiAccessPrivacyPointer('You › Privacy')}</SettingsNote>
        <SettingsNote>{`${PURPOSE} ${settings?.reach ? READS_NO_MESSAGES : READS_NOTHING}`}</SettingsNote>
        {aiTokens?.length === 0 && <SettingsNote>No AI tool can send messages for you.</SettingsNote>}
        {!aiTokens && <Loading />}
        {aiTokens?.map((token) => (
          <TokenRow
            key={token.id}
            ai={ai}
            token={token}
            connected={connected}
            now={now}
            onOpen={settings ? () => setOpenId(token.id) : undefined}
          />
        ))}
        <NewToken
          ai={ai}
          serverUrl={serverUrl}
          settings={settings}
          connected={connected}
          onOpenSettings={setOpenId}
        />
        {aiTokenProblem && (
          <SettingsNote tone="error">{PROBLEMS.get(aiTokenProblem) ?? UNKNOWN_PROBLEM}</SettingsNote>
        )}
      </SettingsSection>
      {settings?.reach && (
        <SettingsSection title={AI_REACH_LABEL}>
          {/* Tokens that come and go above move these rows. A request to a friend can't be taken back, so early presses are refused. */}
          <NewlyShown question={`${aiTokens?.length} ${ai.aiTokenReveal?.token.id}`}>
            <AiReachRows ai={ai} friends={settings.friends} />
          </NewlyShown>
        </SettingsSection>
      )}
      {settings && (
        <SettingsSection title="History">
          <RemovedTokensActivity ai={ai} connected={connected} now={now} />
        </SettingsSection>
      )}
      {openToken && (
        <SettingsScreen title={openToken.name} onClose={() => setOpenId(null)}>
          <AiTokenSettingsPanel
            ai={ai}
            token={openToken}
            friends={settings.friends}
            places={settings.places}
            connected={connected}
            now={now}
            onRevoke={() => askRevoke(openToken, ai.revokeAiToken)}
          />
        </SettingsScreen>
      )}
    </>
  );
}

function Loading() {
  const late = useOverdue(true, LOAD_PATIENCE_MS);
  return late ? (
    <SettingsNote tone="error">Couldn’t load your AI tokens. You may be offline.</SettingsNote>
  ) : (
    <SettingsNote>Loading your AI tokens…</SettingsNote>
  );
}

interface TokenRowProps extends Pick<AiAccessPanelProps, 'ai' | 'connected' | 'now'> {
  readonly token: AiToken;
  /** Absent if the server has no settings for tokens. */
  readonly onOpen: (() => void) | undefined;
}

function TokenRow({ ai, token, connected, now, onOpen }: TokenRowProps) {
  const { id, name, createdAt, lastUsedAt } = token;
  const revocation = useRevocation(ai, id, connected);
  const facts = [
    `Added ${dateNear(createdAt, now)}`,
    lastUsedAt == null ? 'never used' : relativeSince('last used', lastUsedAt, now),
    expiryText(token, now),
  ];
  return (
    <SettingsAction
      tone="plain"
      label={name}
      hint={revocation ?? facts.filter(Boolean).join(' · ')}
      chevron={onOpen !== undefined}
      trailing={
        onOpen ? undefined : (
          <Text style={{ color: colors.dangerText, fontSize: typeScale.bodyLg }}>Revoke</Text>
        )
      }
      busy={!onOpen && revocation !== null}
      accessibilityLabel={onOpen ? `Open the settings of ${name}` : `Revoke ${name}`}
      onPress={onOpen ?? (() => askRevoke(token, ai.revokeAiToken))}
    />
  );
}

interface NewTokenProps extends Pick<AiAccessPanelProps, 'ai' | 'serverUrl' | 'settings' | 'connected'> {
  readonly onOpenSettings: (tokenId: string) => void;
}

/** Creates another token and shows its secret once. */
function NewToken({ ai, serverUrl, settings, connected, onOpenSettings }: NewTokenProps) {
  const { aiTokens, aiTokenReveal: reveal, aiTokenCreating } = ai;
  const [draft, setDraft] = useState(NEW_TOKEN);
  const [isOpen, setIsOpen] = useState(false);
  const [opensSettings, setOpensSettings] = useState(false);
  const [seen, setSeen] = useState(reveal);
  if (seen !== reveal) {
    setSeen(reveal);
    if (reveal) {
      setDraft(NEW_TOKEN);
      setIsOpen(false);
    }
  }
  const hasTokens = aiTokens !== null && aiTokens.length > 0;

  function create(): void {
    const { name, expiry, preset } = draft;
    setOpensSettings(settings?.reach === true && preset === 'custom');
    if (settings?.reach) ai.createAiTokenWithExpiry(name, expiry, aiPresetCaps(preset));
    else ai.createAiTokenWithExpiry(name, expiry);
  }

  return (
    <>
      {isOpen || !hasTokens ? (
        <CreateTokenForm
          draft={draft}
          hasPresets={settings?.reach === true}
          hasExpiry={settings !== null}
          creating={aiTokenCreating}
          connected={connected}
          onChange={(next) => {
            setDraft(next);
            // Keeps the form open if the list of tokens arrives while the person types.
            setIsOpen(true);
          }}
          onCreate={create}
          onCancel={hasTokens ? () => setIsOpen(false) : undefined}
        />
      ) : (
        <SettingsAction label="+ New token" accessibilityLabel="New token" onPress={() => setIsOpen(true)} />
      )}
      {reveal && (
        <TokenReveal
          key={reveal.token.id}
          reveal={reveal}
          serverUrl={serverUrl}
          opensSettings={opensSettings}
          onDone={() => {
            ai.clearAiTokenReveal();
            if (opensSettings) onOpenSettings(reveal.token.id);
          }}
        />
      )}
    </>
  );
}
