import type { AiTokenSettings } from '../../../gateway/ai/records';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import type { TokenLimits } from './tokenLimits';

const NOT_THERE = 'This change hasn’t reached the server. Try again.';

interface LimitToggleProps {
  readonly limits: TokenLimits;
  readonly label: string;
  readonly hint?: string;
  readonly disabled?: boolean;
  readonly nested?: boolean;
  readonly isOn: (settings: AiTokenSettings) => boolean;
  readonly turn: (base: AiTokenSettings, on: boolean) => Partial<AiTokenSettings>;
}

/**
 * A switch for one limit of a token. It moves only when the server's list has changed, so it always shows the limit in
 * force.
 */
export function LimitToggle({ limits, hint = '', disabled, isOn, turn, ...toggle }: LimitToggleProps) {
  const { listed, wanted, missed, canChange, change } = limits;
  const value = isOn(listed);
  const isMissed = missed !== undefined && isOn(missed) !== value;
  return (
    <SettingsToggle
      {...toggle}
      value={value}
      busy={isOn(wanted) !== value && !isMissed}
      disabled={disabled || !canChange}
      hint={isMissed ? `${NOT_THERE} ${hint}` : hint}
      onChange={(on) => change((base) => turn(base, on))}
    />
  );
}
