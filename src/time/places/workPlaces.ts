// Names and local times of workplaces, and which marks are valid.
import { isCompanyCommunity } from '../../vocabulary/community/communityKinds';
import {
  type CalendarDay,
  type DaySpan,
  isCalendarDay,
  pad2,
  shiftDay,
} from '../../vocabulary/dates/calendar';
import { isValidTimeZone, zonedDateParts } from '../../vocabulary/dates/zones';
import { MAX_WORK_LOCATION_SET_DAYS, MAX_WORK_PLACE_LEN } from '../../vocabulary/limits';
import type { WorkLocation, WorkLocationPart, WorkOffice } from './workDays';

export const WORK_LOCATION_GLYPH: Readonly<Record<WorkLocation['kind'], string>> = {
  home: '🏠',
  office: '🏢',
  away: '📍',
};
export const WORK_LOCATION_PART_LABEL: Readonly<Record<WorkLocationPart, string>> = {
  day: 'All day',
  am: 'Morning',
  pm: 'Afternoon',
};

/** A change of the member's own marks; null clears them. */
export interface WorkLocationWrite extends DaySpan {
  readonly part: WorkLocationPart;
  readonly location: WorkLocation | null;
}

interface WorkCompany {
  readonly kind?: string;
  readonly workLocationsOff?: boolean;
}
type WorkFeatures = { readonly workLocations?: boolean };

const isOffered = ({ kind }: WorkCompany, { workLocations }: WorkFeatures) =>
  isCompanyCommunity(kind) && workLocations === true;

export const workLocationsEnabled = (community: WorkCompany, features: WorkFeatures): boolean =>
  isOffered(community, features) && community.workLocationsOff !== true;

/** The company has switched work locations off: marks are kept, but hidden. */
export const workLocationsPaused = (community: WorkCompany, features: WorkFeatures): boolean =>
  isOffered(community, features) && community.workLocationsOff === true;

function officeOf(location: WorkLocation | null, offices: readonly WorkOffice[]): WorkOffice | null {
  if (location?.kind !== 'office' || location.officeId === undefined) return null;
  return offices.find((office) => office.id === location.officeId) ?? null;
}

export function workLocationLabel(location: WorkLocation, offices: readonly WorkOffice[]): string {
  if (location.kind === 'home') return 'Home';
  return location.kind === 'away' ? location.place : (officeOf(location, offices)?.name ?? 'Office');
}

export function workPresenceLabel(location: WorkLocation, offices: readonly WorkOffice[]): string {
  if (location.kind === 'home') return 'Working from home';
  if (location.kind === 'away') return `In ${location.place}`;
  const office = officeOf(location, offices);
  return office ? `At ${office.name}` : 'At the office';
}

const workLocationZone = (location: WorkLocation | null, offices: readonly WorkOffice[]): string | null =>
  (location?.kind === 'away' ? location.zone : officeOf(location, offices)?.zone) ?? null;

/** Accepts names from the time-zone database only, not offsets such as "+02:00", which browsers accept too. */
const isPlaceTimeZone = (text: string): boolean =>
  /^[A-Za-z][A-Za-z0-9_+\-/]*$/.test(text) && isValidTimeZone(text);

function placeLocalTimeLabel(now: number, zone: string, label: string): string | null {
  if (!isValidTimeZone(zone)) return null;
  const { hour, minute } = zonedDateParts(now, zone);
  return `${pad2(hour)}:${pad2(minute)} in ${label}`;
}

/** The local time at the workplace; null if the member's own clock shows the same. */
export function placeTimeIfDifferent(
  now: number,
  location: WorkLocation,
  offices: readonly WorkOffice[],
  ownZone: string,
): string | null {
  const zone = workLocationZone(location, offices);
  if (!zone || !isValidTimeZone(zone)) return null;
  if (isValidTimeZone(ownZone)) {
    const [there, here] = [zonedDateParts(now, zone), zonedDateParts(now, ownZone)];
    if (there.hour === here.hour && there.minute === here.minute && there.day === here.day) return null;
  }
  return placeLocalTimeLabel(now, zone, workLocationLabel(location, offices));
}

function daysRefusal(fromDay: CalendarDay, toDay: CalendarDay, part: WorkLocationPart, window: DaySpan) {
  if (!isCalendarDay(fromDay) || !isCalendarDay(toDay)) return 'Pick a day.';
  if (toDay < fromDay) return 'The last day is before the first.';
  if (toDay > shiftDay(fromDay, MAX_WORK_LOCATION_SET_DAYS - 1))
    return `Mark at most ${MAX_WORK_LOCATION_SET_DAYS} days at a time.`;
  if (part !== 'day' && fromDay !== toDay) return 'A morning or an afternoon is one day.';
  if (fromDay < window.fromDay) return 'You can only mark days from last week on.';
  return toDay > window.toDay ? 'That is further ahead than your company plans.' : null;
}

function placeRefusal(location: WorkLocation | null): string | null {
  if (location?.kind !== 'away') return null;
  const place = location.place.trim();
  if (!place) return 'Say where you will be.';
  if (place.length > MAX_WORK_PLACE_LEN) return `A place name is at most ${MAX_WORK_PLACE_LEN} characters.`;
  return location.zone !== undefined && !isPlaceTimeZone(location.zone)
    ? 'That time zone is not one we know.'
    : null;
}

export const workLocationRefusal = (write: WorkLocationWrite, window: DaySpan): string | null =>
  daysRefusal(write.fromDay, write.toDay, write.part, window) ?? placeRefusal(write.location);
