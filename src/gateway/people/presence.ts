import { sameCustomStatus } from '../../vocabulary/people/presence';
import type { ReadBy } from '../readers';
import type { peopleFrames } from './frames';

export type PresenceFrame = ReadBy<typeof peopleFrames.presence>;

type Seen = Partial<Pick<PresenceFrame, 'status'>> & Pick<PresenceFrame, 'lastSeen' | 'customStatus'>;

/** The person as the frame says, or the very same record when it says nothing new. */
export function withPresence<P extends Seen>(
  person: P,
  { status, lastSeen, customStatus }: PresenceFrame,
): P {
  const same =
    person.status === status &&
    person.lastSeen === lastSeen &&
    sameCustomStatus(person.customStatus, customStatus);
  if (same) return person;
  // Set one by one: a copy with three new fields in the literal takes three times as long here.
  const next: { -readonly [Field in keyof P]: P[Field] } = { ...person };
  next.status = status;
  next.lastSeen = lastSeen;
  next.customStatus = customStatus;
  return next;
}
