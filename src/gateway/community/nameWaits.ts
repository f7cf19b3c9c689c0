// The notification of a message whose author's name isn't known yet waits a moment for the list of members.
import type { Cancel, Clock } from '../../platform/clock';

const NAMES_WAIT_MS = 3000;

interface Wait {
  /** The notifications that wait, by message id. */
  readonly tells: Map<string, () => void>;
  readonly stop: Cancel;
}

export function createNameWaits(clock: Clock) {
  const waits = new Map<string, Wait>();
  const end = (communityId: string) => {
    const wait = waits.get(communityId);
    waits.delete(communityId);
    wait?.stop();
    for (const tell of wait?.tells.values() ?? []) tell();
  };
  return {
    /** `tell` runs once the names are there, or without them after three seconds. */
    wait(communityId: string, messageId: string, tell: () => void): void {
      const held = waits.get(communityId);
      if (held) held.tells.set(messageId, tell);
      else
        waits.set(communityId, {
          tells: new Map([[messageId, tell]]),
          stop: clock.setTimer(NAMES_WAIT_MS, () => end(communityId)),
        });
    },
    end,
    /** Called when a message is deleted: its notification isn't needed any more. */
    drop(messageId: string): void {
      for (const { tells } of waits.values()) tells.delete(messageId);
    },
    dropAll(): void {
      for (const { stop } of waits.values()) stop();
      waits.clear();
    },
  };
}
