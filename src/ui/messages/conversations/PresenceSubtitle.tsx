import { useEffect, useReducer } from 'react';
import { systemClock } from '../../../platform/clock';
import { useIsForeground } from '../../../state/hooks/useIsForeground';
import type { Friend } from '../../../vocabulary/people/people';
import { activeCustomStatus, rosterSubLabel } from '../../../vocabulary/people/presence';
import { createStyles } from '../../createStyles';
import { EMPTY_LINE, WrittenText } from '../../Text';
import { colors, typeScale } from '../../theme';

const TICK_MS = 60_000;

/** Whether the text changes with time alone, such as "last seen" or an expiring status. */
const ages = ({ status, lastSeen, customStatus }: Friend, now: number): boolean =>
  activeCustomStatus(customStatus, now)?.expiresAt != null || (status === 'offline' && lastSeen !== null);

interface PresenceSubtitleProps {
  readonly friend: Friend;
  /** False while the connection is gone, which makes all presence unknown. */
  readonly live: boolean;
  /** What kind of conversation this is, if not an ordinary one. Stands after the presence, which has the room on a narrow phone. */
  readonly kind?: string;
}

/** A friend's presence and status, below their name in the header of a conversation. */
export function PresenceSubtitle({ friend, live, kind }: PresenceSubtitleProps) {
  const now = systemClock.now();
  const [, drawAgain] = useReducer((n: number) => n + 1, 0);
  const ticks = useIsForeground() && live && ages(friend, now);
  useEffect(() => {
    if (ticks) return systemClock.setTicker(TICK_MS, drawAgain);
  }, [ticks]);
  const { status, lastSeen, customStatus, mobile } = friend;
  const presence = live && rosterSubLabel(status, lastSeen, customStatus, mobile, now);
  return (
    <WrittenText numberOfLines={1} style={styles.line}>
      {[presence, kind].filter(Boolean).join(' · ') || EMPTY_LINE}
    </WrittenText>
  );
}

const styles = createStyles({ line: { color: colors.textFaint, fontSize: typeScale.meta } });
