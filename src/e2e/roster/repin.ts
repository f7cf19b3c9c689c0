// Pins a contact anew once the person has compared safety numbers: from its current chain, with what the old pin knew.
import {
  acceptPinChange,
  addHeld,
  heldRosterOf,
  isIdentity,
  leftBefore,
  PIN_REMOVED_MAX,
  remember,
  trustedHead,
  trustedRosters,
  wasSetBack,
  without,
} from './pin';
import { applyRosterPage } from './rosterPage';
import type { CarriedPin, HeldAik, HeldRoster, RosterPage, RosterPin } from './rosterTypes';

/** "left-before": the contact gave this identity up; "unsound": what the server shows of it does not add up. */
export type RepinRefusal = 'left-before' | 'unsound';

interface RepinStep {
  readonly pin: RosterPin | null;
  /** More pages are needed: pass the pin back with the next one, as `partial`. */
  readonly needMore: boolean;
  readonly refused?: RepinRefusal;
}

const refuse = (refused: RepinRefusal): RepinStep => ({ pin: null, needMore: false, refused });

/**
 * Whether the person last accepted this identity. The change away from it was never accepted, so it doesn't count as
 * left.
 */
const isOrigin = ({ pendingChange }: RosterPin, aikPub: string): boolean =>
  pendingChange?.fromAikPub === aikPub;

/** The held rosters of earlier identities that stay trusted once the person trusts `aikPub`. */
function heldWith(old: RosterPin, aikPub: string): readonly HeldRoster[] {
  if (aikPub === old.aikPub) return acceptPinChange(old).heldRosters ?? [];
  const held = trustedRosters(old);
  return wasSetBack(old) && !old.pendingChange ? addHeld(held, [heldRosterOf(old, new Set(), false)]) : held;
}

/** The head that the old pin trusted of this identity, if any; the new walk must pass through it. */
function headToPass(old: RosterPin, aikPub: string): CarriedPin | undefined {
  const known = isOrigin(old, aikPub)
    ? old.heldAiks.find((held) => held.aikPub === aikPub)
    : { aikPub: old.aikPub, ...trustedHead(old) };
  if (!known || !isIdentity(known.aikPub) || known.epoch === 0) return undefined;
  const heldRosters = heldWith(old, aikPub).filter((held) => held.aikPub !== known.aikPub);
  return {
    userId: old.userId,
    ...known,
    verified: false,
    tampered: false,
    heldAiks: leftBefore(old).filter((left) => isIdentity(left) && left !== known.aikPub),
    ...(heldRosters.length > 0 && { heldRosters }),
  };
}

/** `aikPub` is the identity that the person means to trust. */
export function repinWalk(
  old: RosterPin,
  page: RosterPage,
  now: number,
  aikPub: string,
  partial?: RosterPin,
): RepinStep {
  if (page.current?.aikPub !== aikPub) return refuse('unsound');
  if (leftBefore(old).includes(aikPub) && !isOrigin(old, aikPub)) return refuse('left-before');
  if (partial && (partial.aikPub !== aikPub || partial.userId !== old.userId)) return refuse('unsound');
  const { pin, needMore } = partial
    ? applyRosterPage(partial, page, now, old.userId)
    : applyRosterPage(null, page, now, old.userId, headToPass(old, aikPub));
  if (!pin || pin.tampered) return refuse('unsound');
  if (needMore) return { pin, needMore };
  const checked = repinChecks(old, pin);
  return checked ? { pin: checked, needMore } : refuse('unsound');
}

/** Null when the new chain lists a device that the old pin saw removed. */
export function repinChecks(old: RosterPin, walked: RosterPin): RosterPin | null {
  const { aikPub } = walked;
  const same = aikPub === old.aikPub;
  const listed = new Set(walked.devices.map((device) => device.sdId));
  if (same && old.removed.some((device) => listed.has(device.sdId))) return null;
  const removedSince = new Set(walked.removed.map((device) => device.sdId));
  const removedBefore = same ? old.removed.filter((device) => !removedSince.has(device.sdId)) : [];
  const pending = old.pendingChange?.fromAikPub;
  const left: HeldAik[] = [
    { aikPub: old.aikPub, epoch: old.epoch, rosterHash: old.rosterHash },
    ...old.heldAiks,
    ...(pending ? [{ aikPub: pending, epoch: 0, rosterHash: '' }] : []),
  ];
  const heldAiks = left
    .filter((held) => held.aikPub !== aikPub)
    .reduce<readonly HeldAik[]>(
      (known, held) => remember(known, held),
      walked.heldAiks.filter((held) => held.aikPub !== aikPub),
    );
  const heldRosters = addHeld(heldWith(old, aikPub), walked.heldRosters ?? []).filter(
    (held) => held.aikPub !== aikPub,
  );
  return {
    ...without(walked, 'pendingChange', 'partial', 'side', 'vouched', 'heldRosters'),
    removed: [...removedBefore, ...walked.removed].slice(-PIN_REMOVED_MAX),
    heldAiks,
    ...(heldRosters.length > 0 && { heldRosters }),
    verified: true,
    ...(same && old.forked && { forked: true }),
    ...(same && old.splitView && { splitView: true }),
  };
}

/** For a chain that fits one page; null when it is refused or more pages follow. */
export function repinAfterVerification(
  old: RosterPin,
  page: RosterPage,
  now: number,
  aikPub: string,
): RosterPin | null {
  const { pin, needMore } = repinWalk(old, page, now, aikPub);
  return needMore ? null : pin;
}
