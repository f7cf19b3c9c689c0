import { useOverdue } from '../../../state/hooks/useOverdue';
import { SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import { SettingsToggle, type SettingsToggleProps } from './SettingsToggle';

export const ACCOUNT_PATIENCE_MS = 8000;
export const NOT_THERE_YET = 'This change hasn’t reached the server yet.';

interface AccountToggleProps extends Omit<SettingsToggleProps, 'busy' | 'hint'> {
  /** One that says how it stands gives way to what there is to say of a change. */
  hint?: string | ((isOn: boolean) => string);
  /** False while there is no connection, of a switch that lets somebody in: nobody gets in hours later. */
  canTurnOn?: boolean;
  /** What was chosen here, as long as the server isn't known to have heard it. */
  chosen: boolean | undefined;
}

/**
 * A switch that the server keeps for the account. It shows what was chosen, and says so when that doesn't arrive in time;
 * another press takes it back.
 */
export function AccountToggle(props: AccountToggleProps) {
  const { value, hint = '', canTurnOn = true, chosen = value, disabled = false, ...toggle } = props;
  const isOnItsWay = chosen !== value;
  const late = useOverdue(isOnItsWay, ACCOUNT_PATIENCE_MS);
  const isHeldBack = !chosen && !canTurnOn;
  const notes = [late && NOT_THERE_YET, isHeldBack && SEND_ONCE_ONLINE].filter((note) => note !== false);
  if (typeof hint === 'string') notes.push(hint);
  else if (notes.length === 0) notes.push(hint(chosen));
  return (
    <SettingsToggle
      {...toggle}
      value={chosen}
      disabled={disabled || isHeldBack}
      onItsWay={isOnItsWay && !late}
      hint={notes.join(' ')}
    />
  );
}
