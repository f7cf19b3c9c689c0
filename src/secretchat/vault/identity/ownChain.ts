// Walks the account's own chain, and reads what a walk showed.
import { applyRosterPage } from '../../../e2e/roster/rosterPage';
import type { CarriedPin, PageResult, RosterPage, RosterPin } from '../../../e2e/roster/rosterTypes';

/** Not `quiet`: the account's own pin never follows a change of identity by itself. */
export const walkOwn = (
  userId: string,
  now: number,
  pin: RosterPin | null | undefined,
  page: RosterPage,
  carried?: CarriedPin,
): PageResult => applyRosterPage(pin ?? null, page, now, userId, carried, { quiet: false });

export const idsOf = (pin: RosterPin | null | undefined): string[] =>
  pin?.devices.map((device) => device.sdId) ?? [];

export const lists = (pin: RosterPin, sdId: string): boolean =>
  pin.devices.some((device) => device.sdId === sdId);

export const saidRemoved = (pin: RosterPin, sdId: string): boolean =>
  pin.removed.some((device) => device.sdId === sdId);

/** Whether the account left that identity with its signed link. */
export const isLinkedFrom = (pin: RosterPin | null | undefined, from: string | null): boolean =>
  from !== null && !!pin?.pendingChange?.linked && pin.pendingChange.fromAikPub === from;

export const isSettled = ({ pin, needMore }: PageResult): boolean => !!pin && !needMore && !pin.tampered;
