// What two participants send one another travels on up to four lines, each used in both directions. A slot names
// the line that one kind of medium travels on.
import { BIND_MIN_PROTOCOL } from './protocol';

export const SLOTS = ['mic', 'screenAudio', 'camera', 'screen'] as const;
export type Slot = (typeof SLOTS)[number];

export interface SlotBind {
  readonly slot: Slot;
  readonly mid: string;
}

interface OfferLayout {
  readonly audioMids: readonly string[];
  readonly videoMids: readonly string[];
  readonly isBound: (slot: Slot) => boolean;
  readonly isFirstOffer: boolean;
  readonly peerProtocol: number | undefined;
}

/** With more lines of one kind than this, their order doesn't tell which is which. */
const KNOWN_LINES = 2;

/** The lines of an offer for the slots that have none yet, by the order in which every client adds its lines. */
export function planSlotBinds(layout: OfferLayout): SlotBind[] {
  const { audioMids, videoMids, isBound, isFirstOffer, peerProtocol = 0 } = layout;
  if (!isFirstOffer && peerProtocol < BIND_MIN_PROTOCOL) return [];
  if (audioMids.length > KNOWN_LINES || videoMids.length > KNOWN_LINES) return [];
  const mids = [audioMids[0], audioMids[1], videoMids[0], videoMids[1]];
  return SLOTS.flatMap((slot, at) => {
    const mid = mids[at];
    return mid === undefined || isBound(slot) ? [] : { slot, mid };
  });
}
