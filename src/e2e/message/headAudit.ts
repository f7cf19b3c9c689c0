// Messages of version 2 name the rosters that their sender saw. Where those differ from what this device saw, the
// server shows its users different lists.

import { heldRosterFor, pinHashAt } from '../roster/pin';
import type { RosterPin } from '../roster/rosterTypes';
import type { ListedDevice } from './deviceStanding';
import type { SecretHeader } from './header';

export type HeadAlert =
  'own-head-differs' | 'peer-devices-differ' | 'shown-other-list' | 'peer-on-old-keys' | 'unknown-own-aik';

/** The findings that callers of `openMessage` get. */
export interface HeadAudit {
  readonly alerts: readonly HeadAlert[];
  /** A listed device of the peer signed for another roster than the one pinned. */
  readonly taintPeer?: true;
  /** This device should fetch its own roster before it judges. */
  readonly ownFetch?: true;
}

export interface HeadFindings extends HeadAudit {
  readonly split?: true;
}

export interface AuditContext {
  readonly pins: { readonly own: RosterPin | null; readonly peer: RosterPin | null };
  /** The own roster was fetched afresh for this row. */
  readonly ownFetched: boolean;
  /** The message arrived live, not from the history. */
  readonly rowIsNew: boolean;
}

type Party = SecretHeader['to'];

/** Whether the party's roster hash contradicts the pin. False also when the pin doesn't know that epoch. */
function differs(pin: RosterPin | null, { aikPub, epoch, head }: Party): boolean {
  const known = pin && pinHashAt(pin, aikPub, epoch);
  return typeof known === 'string' && head !== undefined && known !== head;
}

function auditOwn({ from, to }: SecretHeader, { pins }: AuditContext): HeadFindings {
  const peerDiffers = differs(pins.peer, to);
  return {
    alerts: [
      ...(differs(pins.own, from) ? (['own-head-differs'] as const) : []),
      ...(peerDiffers ? (['peer-devices-differ'] as const) : []),
    ],
    ...(peerDiffers && { split: true }),
  };
}

/** Audits how the peer saw this account. */
function auditAddress(to: Party, { pins: { own }, ownFetched, rowIsNew }: AuditContext): HeadFindings {
  if (!own?.aikPub || to.head === undefined) return { alerts: [] };
  if (to.aikPub === own.aikPub) {
    if (to.epoch > own.epoch) {
      return ownFetched ? { alerts: ['shown-other-list'] } : { alerts: [], ownFetch: true };
    }
    return differs(own, to) ? { alerts: ['shown-other-list'], split: true } : { alerts: [] };
  }
  const held = heldRosterFor(own, to.aikPub);
  if (held) {
    const beyond = to.epoch > held.finalEpoch || (to.epoch === held.finalEpoch && to.head !== held.finalHash);
    return { alerts: beyond ? ['peer-on-old-keys'] : [] };
  }
  if (own.heldAiks.some((earlier) => earlier.aikPub === to.aikPub)) return { alerts: [] };
  if (!ownFetched) return { alerts: [], ownFetch: true };
  return { alerts: rowIsNew ? ['unknown-own-aik'] : [] };
}

export function auditHeads(
  header: SecretHeader,
  mine: boolean,
  sender: ListedDevice,
  context: AuditContext,
): HeadFindings {
  if (mine) return auditOwn(header, context);
  const { from, to } = header;
  const { peer } = context.pins;
  const address = auditAddress(to, context);
  if (!differs(peer, from)) return address;
  const isCurrent = !sender.held && peer?.devices.some((device) => device.sdId === from.sdId);
  return { ...address, split: true, ...(isCurrent && { taintPeer: true }) };
}
