import { useOverdue } from '../../../state/hooks/useOverdue';
import { SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import { useConnectionWait } from '../connectionWait';
import { SettingsToggle, type SettingsToggleProps } from './SettingsToggle';

export const ACCOUNT_PATIENCE_MS = 8000;
export const NOT_THERE_YET = 'This change hasn’t reached the server yet.';

interface AccountToggleProps extends Omit<SettingsToggleProps, 'busy' | 'hint'> {
  /** A function describes the current state; its text is left out while there is something to say about a change. */
  hint?: string | ((isOn: boolean) => string);
  /** False while offline, for a switch that gives others access: that must not happen hours later. */
  canTurnOn?: boolean;
  /** The value chosen here, until the server has confirmed it. */
  chosen: boolean | undefined;
}

/**
 * A switch for a setting that the server stores. It shows the chosen value at once, says so if the change doesn't
 * arrive in time, and can be turned back meanwhile.
 */
export function AccountToggle(props: AccountToggleProps) {
  const { value, hint = '', canTurnOn = true, chosen = value, disabled = false, ...toggle } = props;
  const isOnItsWay = chosen !== value;
  const late = useOverdue(isOnItsWay, ACCOUNT_PATIENCE_MS);
  const isHeldBack = !chosen && !canTurnOn;
  // Said only once it lasts: the rows below would otherwise move with each short break of the connection.
  const isWaiting = useConnectionWait() && isHeldBack;
  const notes = [late && NOT_THERE_YET, isWaiting && SEND_ONCE_ONLINE].filter((note) => note !== false);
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
