import type { PendingResetStatus } from '../../secretchat/frames';
import { secretPaneText } from '../../secretchat/texts/pane';
import { useMinute } from '../../state/hooks/useMinute';
import { Text } from '../Text';

const { reset: TEXT } = secretPaneText;

/** Says who asked for a reset, and when it takes effect. */
export function PendingResetText({ mine, landsAt }: PendingResetStatus) {
  const now = useMinute();
  return <Text>{`${TEXT.pendingLabel(mine)}. ${TEXT.pendingHint(mine, landsAt, now)}`}</Text>;
}
