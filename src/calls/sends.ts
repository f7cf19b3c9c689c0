import { later, now, repeated } from '../gateway/line/sentFrames';
import type { CallLogRecord } from './callLog';

interface OfRoom {
  readonly roomId: string;
}

export const callSends = {
  'call-invite': now<OfRoom & { readonly toUserId: string; readonly kind: CallLogRecord['kind'] }>(),
  'call-cancel': later<OfRoom & { readonly toUserId: string }>(),
  'call-decline': later<OfRoom & { readonly toUserId: string }>(),
  'call-promote': later<OfRoom>(),
  'call-log': later<CallLogRecord>(),
  'dm-call-join': now<OfRoom & { readonly withUserId: string }>({
    replaces: { types: ['dm-call-leave'], about: 'withUserId' },
  }),
  'dm-call-leave': later<{ readonly withUserId: string }>(),
  'callback-request': repeated<{ readonly toUserId: string }>(),
  'callback-dismiss': repeated<{ readonly fromUserId: string }>(),
};
