import { useState } from 'react';
import type { AiApi } from '../../../gateway/ai/sync';
import {
  AI_REMOVED_ACTIVITY_EMPTY,
  AI_REMOVED_ACTIVITY_HINT,
  AI_REMOVED_ACTIVITY_LABEL,
} from '../../../vocabulary/aiTexts';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { Icon } from '../../Icon';
import { colors, iconSize } from '../../theme';
import { AiActivityRows } from './AiActivityRows';

interface RemovedTokensActivityProps {
  readonly ai: AiApi;
  readonly connected: boolean;
  readonly now: number;
}

/** The activity log of tokens that no longer exist. */
export function RemovedTokensActivity({ ai, connected, now }: RemovedTokensActivityProps) {
  const { aiActivity, aiTokens, deleteAiActivity } = ai;
  const [isOpen, setIsOpen] = useState(false);
  const present = new Set(aiTokens?.map(({ id }) => id));
  // Removed tokens can be told from present ones only with the list of tokens.
  const entries = (aiTokens && aiActivity?.filter(({ tokenId }) => !present.has(tokenId))) ?? null;
  const count = entries?.length ?? 0;
  const hint =
    count > 0
      ? `${count} ${count === 1 ? 'entry' : 'entries'}. ${AI_REMOVED_ACTIVITY_HINT}`
      : AI_REMOVED_ACTIVITY_EMPTY;
  const isShown = isOpen && count > 0;
  return (
    <>
      <SettingsAction
        tone="plain"
        label={AI_REMOVED_ACTIVITY_LABEL}
        hint={entries ? hint : 'Loading…'}
        disabled={count === 0}
        expanded={isShown}
        trailing={
          count > 0 && (
            <Icon
              name={isShown ? 'chevronDown' : 'chevronRight'}
              size={iconSize.sm}
              color={colors.textFaint}
            />
          )
        }
        onPress={() => setIsOpen(!isOpen)}
      />
      {isShown && (
        <AiActivityRows
          showToken
          entries={entries}
          now={now}
          connected={connected}
          emptyText={AI_REMOVED_ACTIVITY_EMPTY}
          onDelete={(entryId) => deleteAiActivity({ entryId })}
        />
      )}
    </>
  );
}
