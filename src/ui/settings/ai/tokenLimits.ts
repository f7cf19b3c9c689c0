import type { AiToken, AiTokenSettings } from '../../../gateway/ai/records';
import type { AiApi } from '../../../gateway/ai/sync';
import { aiTokenSettingsOf } from '../../../gateway/ai/tokenEdits';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { AI_WHO_CHOICES, aiExpiryText } from '../../../vocabulary/aiTexts';

const PATIENCE_MS = 8000;

/** What one token may do, as a screen shows and changes it. */
export interface TokenLimits {
  /** As the server last listed them: a switch shows nothing else. */
  readonly listed: AiTokenSettings;
  /** With the changes that are under way. */
  readonly wanted: AiTokenSettings;
  /** What was wanted last, where that has not arrived. */
  readonly missed: AiTokenSettings | undefined;
  /** Nothing may start from an old list. */
  readonly canChange: boolean;
  /** Each change starts from all that was changed before it. */
  readonly change: (edit: (base: AiTokenSettings) => Partial<AiTokenSettings>) => void;
}

export function useTokenLimits(ai: AiApi, token: AiToken): TokenLimits {
  const wanted = ai.aiSettingsBase(token);
  const late = useOverdue(ai.aiTokenEdits.has(token.id), PATIENCE_MS);
  return {
    listed: aiTokenSettingsOf(token),
    wanted,
    missed: late ? wanted : ai.aiEditsLost.get(token.id),
    canChange: ai.aiTokensFresh,
    change(edit) {
      const base = ai.aiSettingsBase(token);
      ai.updateAiToken(token.id, { ...base, ...edit(base) });
    },
  };
}

/** Why a revoked token is still there; null for any other. */
export function useRevocation(ai: AiApi, tokenId: string, connected: boolean): string | null {
  const isUnderWay = ai.aiRevoking.has(tokenId);
  const late = useOverdue(isUnderWay, PATIENCE_MS);
  if (!isUnderWay) return null;
  return connected && !late ? 'Being revoked…' : 'Not revoked yet: no connection';
}

/** Null for a token that never ends. */
export const expiryText = ({ expiresAt, createdAt }: AiToken, now: number): string | null =>
  // A server whose clock is ahead would have a new token live longer than was chosen.
  expiresAt == null ? null : aiExpiryText(expiresAt, Math.max(now, createdAt));

export function aiWhoSummary(recipients: AiTokenSettings['recipients']): string {
  const [everyone, picked] = AI_WHO_CHOICES.map(({ label }) => label);
  if (recipients === null) return everyone!;
  return `${picked} · ${recipients.length === 0 ? 'nobody picked yet' : `${recipients.length} picked`}`;
}
