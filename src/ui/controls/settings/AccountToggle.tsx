import { useState } from 'react';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { SettingsToggle, type SettingsToggleProps } from './SettingsToggle';

export const ACCOUNT_PATIENCE_MS = 8000;
export const NOT_THERE_YET = 'This change hasn’t reached the server yet.';

interface AccountToggleProps extends SettingsToggleProps {
  /** Another press repeats a change that hasn't arrived: the server takes no change back that it doesn't know. */
  oneWay?: boolean;
}

/**
 * A switch that the server keeps for the account: it moves once the server's record has. A change that doesn't
 * arrive in time is told, and can be taken back by another press.
 */
export function AccountToggle({ value, hint = '', oneWay = false, onChange, ...toggle }: AccountToggleProps) {
  const [held, setHeld] = useState(value);
  const [asked, setAsked] = useState(value);
  if (held !== value) {
    setHeld(value);
    setAsked(value);
  }
  const late = useOverdue(asked !== value, ACCOUNT_PATIENCE_MS);
  const ask = () => {
    const next = oneWay ? !value : !asked;
    setAsked(next);
    onChange(next);
  };
  return (
    <SettingsToggle
      {...toggle}
      value={value}
      busy={asked !== value && !late}
      hint={late ? `${NOT_THERE_YET} ${hint}` : hint}
      onChange={ask}
    />
  );
}
