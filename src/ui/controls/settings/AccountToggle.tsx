import { useState } from 'react';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import { SettingsToggle, type SettingsToggleProps } from './SettingsToggle';

export const ACCOUNT_PATIENCE_MS = 8000;
export const NOT_THERE_YET = 'This change hasn’t reached the server yet.';

interface AccountToggleProps extends Omit<SettingsToggleProps, 'busy' | 'hint'> {
  hint?: string | ((isOn: boolean) => string);
  /** False while there is no connection, of a switch that lets somebody in: nobody gets in hours later. */
  canTurnOn?: boolean;
}

/**
 * A switch that the server keeps for the account. It shows what was chosen, and says so when that doesn't arrive in time;
 * another press takes it back.
 */
export function AccountToggle(props: AccountToggleProps) {
  const { value, hint = '', canTurnOn = true, disabled = false, onChange, ...toggle } = props;
  const [held, setHeld] = useState(value);
  const [asked, setAsked] = useState(value);
  if (held !== value) {
    setHeld(value);
    setAsked(value);
  }
  const isOnItsWay = asked !== value;
  const late = useOverdue(isOnItsWay, ACCOUNT_PATIENCE_MS);
  const isHeldBack = !asked && !canTurnOn;
  const notes = [
    late && NOT_THERE_YET,
    isHeldBack && SEND_ONCE_ONLINE,
    typeof hint === 'string' ? hint : hint(asked),
  ];
  return (
    <SettingsToggle
      {...toggle}
      value={asked}
      disabled={disabled || isHeldBack}
      onItsWay={isOnItsWay && !late}
      hint={notes.filter(Boolean).join(' ')}
      onChange={(next) => {
        setAsked(next);
        onChange(next);
      }}
    />
  );
}
