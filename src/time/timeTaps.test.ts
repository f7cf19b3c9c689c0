import { expect, test } from 'vitest';
import { PERM } from '../vocabulary/community/permissions';
import { type TimeTap, timePlaceOf } from './timeTaps';

test('a tapped request is prepared for those who decide; others see their own time', () => {
  const tap: TimeTap = { kind: 'time', communityId: 'works', requestId: 'r1', intent: 'approve' };
  const decides = { community: PERM.APPROVE_LEAVE, channels: new Map() };
  const home = { communityId: 'works', view: 'home', tapSeq: 2 };
  expect(timePlaceOf(tap, decides, 1)).toEqual({
    communityId: 'works',
    view: 'approvals',
    focusRequestId: 'r1',
    focusIntent: 'approve',
    tapSeq: 1,
  });
  expect(timePlaceOf(tap, undefined, 2)).toEqual(home);
  expect(timePlaceOf({ kind: 'mytime', communityId: 'works' }, decides, 2)).toEqual(home);
});
