import type { PendingResetStatus } from '../../secretchat/frames';
import { secretPaneText } from '../../secretchat/texts/pane';
import { useMinute } from '../../state/hooks/useMinute';

const { reset: TEXT } = secretPaneText;

/** Who asked to start fresh, and how long it still takes. */
export function PendingResetText({ mine, landsAt }: PendingResetStatus) {
  const now = useMinute();
  return `${TEXT.pendingLabel(mine)}. ${TEXT.pendingHint(mine, landsAt, now)}`;
}
