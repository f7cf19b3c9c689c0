// The frames about where people work that the server sends. Marks of an unknown kind are left out.
import { day, fields, list, maybe, number, oneOf, or, type Reader, text } from '../../gateway/readers';
import {
  WORK_LOCATION_PARTS,
  type WorkLocation,
  type WorkLocationSpan,
  type WorkOffice,
  type WorkPatternEntry,
} from './workDays';

const kinds = {
  home: fields({}),
  office: fields({ officeId: maybe(text) }),
  away: fields({ place: text, zone: maybe(text) }),
} satisfies Record<WorkLocation['kind'], Reader<object>>;
const kindOf = fields({ kind: oneOf(['home', 'office', 'away']) });

export const workLocation: Reader<WorkLocation> = (value) => {
  const known = kindOf(value);
  return known && (kinds[known.kind](value) as WorkLocation | undefined);
};

const part = oneOf(WORK_LOCATION_PARTS);
const spans: Reader<readonly WorkLocationSpan[]> = or(
  list(fields({ fromDay: day, toDay: day, part, location: workLocation })),
  [],
);
export const workPattern: Reader<readonly WorkPatternEntry[]> = or(
  list(fields({ weekday: number, part, location: workLocation })),
  [],
);
const offices: Reader<readonly WorkOffice[]> = or(
  list(fields({ id: text, name: text, zone: or(text, '') })),
  [],
);

const answer = { communityId: text, appliedNonce: maybe(text) };
const days = { fromDay: day, toDay: day };

export const workLocationFrames = {
  'work-locations': fields({ ...answer, ...days, members: list(fields({ userId: text, spans })), offices }),
  'work-location-update': fields({ ...answer, ...days, userId: text, spans }),
  'work-patterns': fields({ ...answer, members: list(fields({ userId: text, days: workPattern })) }),
  'work-pattern-update': fields({ ...answer, userId: text, days: workPattern }),
  'work-offices': fields({ ...answer, offices }),
};
