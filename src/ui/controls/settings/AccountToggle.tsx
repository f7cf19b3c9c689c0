import { useState } from 'react';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { SettingsToggle, type SettingsToggleProps } from './SettingsToggle';

const PATIENCE_MS = 8000;
const NOT_THERE_YET = 'This change hasn’t reached the server yet.';

/**
 * A switch that the server keeps for the account: it moves once the server's record has. A change that doesn't
 * arrive in time is told, and can be taken back by another press.
 */
export function AccountToggle({ value, hint = '', onChange, ...toggle }: SettingsToggleProps) {
  const [held, setHeld] = useState(value);
  const [asked, setAsked] = useState(value);
  if (held !== value) {
    setHeld(value);
    setAsked(value);
  }
  const late = useOverdue(asked !== value, PATIENCE_MS);
  const ask = () => {
    setAsked(!asked);
    onChange(!asked);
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
