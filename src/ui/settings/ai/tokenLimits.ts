import type { AiToken, AiTokenSettings } from '../../../gateway/ai/records';
import type { AiApi } from '../../../gateway/ai/sync';
import { aiTokenSettingsOf } from '../../../gateway/ai/tokenEdits';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { AI_WHO_CHOICES, aiExpiryText } from '../../../vocabulary/aiTexts';

const PATIENCE_MS = 8000;

/** The limits of one token, as a screen shows and changes them. */
export interface TokenLimits {
  /** From the server's last list; switches show nothing else. */
  readonly listed: AiTokenSettings;
  /** `listed` with the changes that are under way. */
  readonly wanted: AiTokenSettings;
  /** The limits last wanted, if that change has not arrived. */
  readonly missed: AiTokenSettings | undefined;
  /** False while the list is of an earlier connection: no change may start from outdated limits. */
  readonly canChange: boolean;
  /** Edits the limits on top of all earlier changes, including those under way. */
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

/** Why a revoked token is still listed; null for a token that isn't being revoked. */
export function useRevocation(ai: AiApi, tokenId: string, connected: boolean): string | null {
  const isUnderWay = ai.aiRevoking.has(tokenId);
  const late = useOverdue(isUnderWay, PATIENCE_MS);
  if (!isUnderWay) return null;
  return connected && !late ? 'Being revoked…' : 'Not revoked yet: no connection';
}

/** Null for a token that never expires. */
export const expiryText = ({ expiresAt, createdAt }: AiToken, now: number): string | null =>
  // If the server's clock is ahead of this device's, the token would seem to live longer than was chosen.
  expiresAt == null ? null : aiExpiryText(expiresAt, Math.max(now, createdAt));

export function aiWhoSummary(recipients: AiTokenSettings['recipients']): string {
  if (recipients === null) return AI_WHO_CHOICES[0]!.label;
  return `Only people you pick · ${recipients.length === 0 ? 'nobody picked yet' : `${recipients.length} picked`}`;
}
