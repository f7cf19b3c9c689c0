// Which screen a tapped notification about working time opens.
import { hasPerm, type MyPerms, PERM } from '../vocabulary/community/permissions';

export type TimeTap =
  | { readonly kind: 'mytime'; readonly communityId: string }
  | {
      readonly kind: 'time';
      readonly communityId: string;
      readonly requestId: string;
      /** The button pressed in the notification. */
      readonly intent?: 'approve' | 'decline';
    };

/** A screen of a company's time module. */
export interface TimePlace {
  readonly communityId: string;
  readonly view: 'home' | 'approvals';
  readonly focusRequestId?: string;
  /** The decision to prepare on that request; the person still confirms it. */
  readonly focusIntent?: 'approve' | 'decline';
  /** The number of the tap that led here: a second tap on the same request prepares its decision again. */
  readonly tapSeq?: number;
}

const mayDecide = (perms: MyPerms | undefined): boolean =>
  hasPerm(perms?.community, PERM.APPROVE_LEAVE) || hasPerm(perms?.community, PERM.APPROVE_SCHEDULE);

/** A request leads to those who decide on it; everybody else sees their own time. */
export function timePlaceOf(tap: TimeTap, perms: MyPerms | undefined, tapSeq: number): TimePlace {
  const { communityId } = tap;
  if (tap.kind === 'mytime' || !mayDecide(perms)) return { communityId, view: 'home', tapSeq };
  const { requestId, intent } = tap;
  return {
    communityId,
    view: 'approvals',
    focusRequestId: requestId,
    ...(intent && { focusIntent: intent }),
    tapSeq,
  };
}
