import { shortDate } from '../../vocabulary/dates/timeLabels';
import {
  askedPhrase,
  deciderParts,
  named,
  noteOf,
  type RequestTextContext,
  type RequestTone,
  requestAgeDays,
  type SentencePart,
  said,
} from '../leave/leaveTexts';
import type { HoursRequest } from '../records';
import { parseRequestState } from './requestStates';

/** The state of a request for other hours, worded for the member who asked. */
export function describeScheduleRequest(
  request: HoursRequest,
  context: RequestTextContext,
): { readonly tone: RequestTone; readonly parts: readonly SentencePart[] } {
  const { decidedBy, decidedAt, deciderIds, awayDeciderIds, createdAt } = request;
  const state = parseRequestState(request.state);
  if (state !== request.state) {
    const text = 'This request is in a state this version of Rozerivu can’t read yet.';
    return { tone: 'unknown', parts: [said(text)] };
  }
  if (state === 'pending') {
    const deciders = deciderIds
      ? deciderParts(deciderIds, context, 'approve this change', awayDeciderIds)
      : [said('Waiting for a decision')];
    const asked = askedPhrase(requestAgeDays(createdAt, context.now));
    return { tone: 'pending', parts: [...deciders, said(` · ${asked}`)] };
  }
  const when = decidedAt === undefined ? [] : [said(` on ${shortDate(decidedAt)}`)];
  if (state !== 'approved' && state !== 'declined') {
    const own = !decidedBy || decidedBy === context.viewerId;
    return { tone: 'muted', parts: [said(own ? 'You withdrew this' : 'Withdrawn'), ...when] };
  }
  return {
    tone: state,
    parts: [
      said(state === 'approved' ? 'Approved' : 'Declined'),
      ...(decidedBy ? [said(' by '), named(context.nameOf(decidedBy))] : []),
      ...when,
      ...noteOf(request),
    ],
  };
}
