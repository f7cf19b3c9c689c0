import { AI_PEOPLE_EMPTY, AI_WHO_CHOICES, AI_WHO_PICKED_HINT } from '../../../vocabulary/aiTexts';
import { MAX_AI_SCOPE_TARGETS } from '../../../vocabulary/limits';
import type { Friend } from '../../../vocabulary/people/people';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { LimitToggle } from './LimitToggle';
import type { TokenLimits } from './tokenLimits';

interface AiPeoplePickerProps {
  readonly limits: TokenLimits;
  readonly friends: readonly Friend[];
}

/** Whom a token may write to: everyone who allows it, or only friends picked here. */
export function AiPeoplePicker({ limits, friends }: AiPeoplePickerProps) {
  const { listed, wanted } = limits;
  const [everyone, picked] = AI_WHO_CHOICES.map(({ label }) => label);
  const isFull =
    Math.max(listed.recipients?.length ?? 0, wanted.recipients?.length ?? 0) >= MAX_AI_SCOPE_TARGETS;
  return (
    <>
      <SettingsSection>
        <LimitToggle
          limits={limits}
          label={picked!}
          hint={listed.recipients ? AI_WHO_PICKED_HINT : everyone}
          isOn={({ recipients }) => recipients !== null}
          turn={(_, on) => ({ recipients: on ? [] : null })}
        />
      </SettingsSection>
      {listed.recipients && (
        <SettingsSection title={`Friends · ${listed.recipients.length} of ${MAX_AI_SCOPE_TARGETS}`}>
          {friends.length === 0 && <SettingsNote>{AI_PEOPLE_EMPTY}</SettingsNote>}
          {friends.map(({ userId, displayName }) => (
            <LimitToggle
              key={userId}
              limits={limits}
              label={displayName}
              disabled={isFull && !listed.recipients?.includes(userId)}
              isOn={({ recipients }) => recipients?.includes(userId) === true}
              turn={({ recipients }, on) => {
                const others = (recipients ?? []).filter((id) => id !== userId);
                return { recipients: on ? [...others, userId] : others };
              }}
            />
          ))}
        </SettingsSection>
      )}
    </>
  );
}
