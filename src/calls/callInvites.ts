import { messageFrames } from '../gateway/chats/frames';
import { connectionFrames } from '../gateway/line/frames';
import type { Send } from '../gateway/line/sentFrames';
import { peopleFrames } from '../gateway/people/frames';
import { createSynchroniser, type Handlers } from '../gateway/synchroniser';
import type { Clock } from '../platform/clock';
import { apiOf, createStore, patch } from '../state/store';
import type { CallEvent } from '../vocabulary/callRows';
import { pruneKeys, withKey, withoutKey } from '../vocabulary/maps';
import type { RequestEntry } from '../vocabulary/people/people';
import { type CallKind, type CallLogRecord, type RingEnd, ringCallLog, secondRingToRefuse } from './callLog';
import { callFrames } from './frames';
import type { callSends } from './sends';

/** The call that rings on this phone. */
export interface IncomingCall {
  readonly from: RequestEntry;
  readonly roomId: string;
  readonly kind: CallKind;
  readonly callTag?: string;
}

/** A call that runs in a direct conversation, whoever is in it. */
export interface DmCallState {
  readonly roomId: string;
  readonly participantIds: readonly string[];
}

/** A friend's request to be called back. */
export interface CallbackRequest {
  readonly fromUserId: string;
  readonly at: number;
}

export interface CallInvitesOptions {
  readonly send: Send<typeof callSends>;
  readonly selfId: () => string | null;
  readonly clock: Pick<Clock, 'monotonic'>;
  readonly onCallDeclined?: ((byUserId: string, roomId: string) => void) | undefined;
  readonly onCallReach?: ((toUserId: string, roomId: string, reach: string) => void) | undefined;
  readonly onCallNoAnswer?: ((toUserId: string, roomId: string) => void) | undefined;
  readonly onCallCancelled?: ((fromUserId: string, roomId: string, kind: CallKind) => void) | undefined;
  /** Called when the person has missed a call. */
  readonly onMissed?: ((fromUserId: string) => void) | undefined;
  /** Called when a call was cancelled that no longer rings here. */
  readonly onCallOver?: ((roomId: string) => void) | undefined;
  /** Called for each friend with whom the person has a conversation that consists of calls only. */
  readonly onOnlyCalls?: ((friendId: string) => void) | undefined;
  readonly onCallPromoted?: ((roomId: string, groupId: string) => void) | undefined;
  readonly onCallbackRequested?: ((fromUserId: string) => void) | undefined;
  readonly onCallbackSent?: ((toUserId: string) => void) | undefined;
}

interface CallInvitesState {
  readonly incomingCall: IncomingCall | null;
  /** True after a reconnect during the ring, until a frame shows that the caller still waits. */
  readonly isRingDoubted: boolean;
  /** Callers who gave up or whom this phone refused by itself, and of whom the person hasn't been told yet. */
  readonly untold: readonly RequestEntry[];
  /** By the other person's id, oldest first. */
  readonly callEvents: ReadonlyMap<string, readonly CallEvent[]>;
  readonly dmCalls: ReadonlyMap<string, DmCallState>;
  readonly callbackRequests: readonly CallbackRequest[];
}

/** Within this time after a reconnect, the server repeats the invitations of callers who still wait. */
export const REPEATED_BY_MS = 5000;

const ENDED_KEPT = 8;

const byTime = (events: Iterable<CallEvent>) => [...events].sort((a, b) => a.ts - b.ts);

/** The incoming ring, the running direct calls, and the history of calls. */
export function createCallInvites(options: CallInvitesOptions) {
  const { send, selfId, clock } = options;
  const store = createStore<CallInvitesState>({
    incomingCall: null,
    isRingDoubted: false,
    untold: [],
    callEvents: new Map(),
    dmCalls: new Map(),
    callbackRequests: [],
  });
  const state = store.get;
  /** The direct call this phone is in. */
  let joined: { readonly withUserId: string; readonly roomId: string } | null = null;
  /**
   * The rooms of the last calls that were refused or left on this phone. The server may have missed that, and repeat
   * the invitation after a reconnect.
   */
  let ended: readonly { readonly roomId: string; readonly how: 'refused' | 'left' }[] = [];
  let connectedAt = Number.NEGATIVE_INFINITY;

  const endRing = (missed?: RequestEntry) => {
    const untold = missed ? [...state().untold, missed] : state().untold;
    patch(store, { incomingCall: null, isRingDoubted: false, untold });
  };
  const noteEnd = (roomId: string, how: 'refused' | 'left') => {
    ended = [...ended.filter((call) => call.roomId !== roomId), { roomId, how }].slice(-ENDED_KEPT);
  };
  const endBeforeRepeat = (roomId: string) =>
    clock.monotonic() - connectedAt < REPEATED_BY_MS
      ? ended.find((call) => call.roomId === roomId)?.how
      : undefined;
  const declineCall = (toUserId: string, roomId: string) => {
    noteEnd(roomId, 'refused');
    return send({ type: 'call-decline', toUserId, roomId });
  };
  const sendCallLog = (log: CallLogRecord) => {
    const { withUserId, roomId, direction, kind, outcome, durationSec } = log;
    if (direction === 'incoming' && outcome === 'missed') options.onMissed?.(withUserId);
    return send({ type: 'call-log', withUserId, roomId, direction, kind, outcome, durationSec });
  };
  const refuseRing = (ring: IncomingCall, end: RingEnd) => {
    declineCall(ring.from.userId, ring.roomId);
    sendCallLog(ringCallLog(ring, end));
    const { untold, incomingCall, isRingDoubted } = state();
    const isShown = incomingCall?.roomId === ring.roomId;
    patch(store, {
      untold: end === 'declined' ? untold : [...untold, ring.from],
      incomingCall: isShown ? null : incomingCall,
      isRingDoubted: !isShown && isRingDoubted,
    });
  };
  const withoutRequestsOf = (gone: (userId: string) => boolean) => {
    const kept = state().callbackRequests.filter((r) => !gone(r.fromUserId));
    return kept.length === state().callbackRequests.length ? state().callbackRequests : kept;
  };

  const actions = {
    clearIncomingCall: () => endRing(),
    inviteToCall: (toUserId: string, roomId: string, kind: CallKind = 'voice') =>
      send({ type: 'call-invite', toUserId, roomId, kind }),
    cancelCall: (toUserId: string, roomId: string) => send({ type: 'call-cancel', toUserId, roomId }),
    declineCall,
    refuseRing,
    noteTold: () => patch(store, { untold: [] }),
    promoteCall: (roomId: string) => send({ type: 'call-promote', roomId }),
    sendCallLog,
    sendDmCallJoin(withUserId: string, roomId: string) {
      joined = { withUserId, roomId };
      send({ type: 'dm-call-join', ...joined });
    },
    sendDmCallLeave(withUserId: string) {
      if (joined?.withUserId === withUserId) {
        noteEnd(joined.roomId, 'left');
        joined = null;
      }
      send({ type: 'dm-call-leave', withUserId });
    },
    requestCallback: (toUserId: string) => send({ type: 'callback-request', toUserId }),
    dismissCallback(fromUserId: string) {
      patch(store, { callbackRequests: withoutRequestsOf((id) => id === fromUserId) });
      send({ type: 'callback-dismiss', fromUserId });
    },
  };

  const frames = { ...connectionFrames, ...peopleFrames, ...messageFrames, ...callFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      connectedAt = clock.monotonic();
      // The server now sends the running calls again.
      if (state().dmCalls.size) patch(store, { dmCalls: new Map() });
      if (state().incomingCall) patch(store, { isRingDoubted: true });
      if (joined) send({ type: 'dm-call-join', ...joined });
    },
    'call-invite-in'({ from, roomId, kind, callTag }) {
      // After a reconnect the server may repeat the invitation to the call that already runs here.
      if (roomId === joined?.roomId) {
        if (state().incomingCall?.roomId === roomId) endRing();
        return;
      }
      const end = endBeforeRepeat(roomId);
      // Only a refusal is repeated. A caller with whom the person has talked waits for no answer.
      if (end === 'refused') declineCall(from.userId, roomId);
      if (end) return;
      const ring: IncomingCall = { from, roomId, kind, ...(callTag ? { callTag } : {}) };
      if (secondRingToRefuse(state().incomingCall, ring)) refuseRing(ring, 'busy');
      else patch(store, { incomingCall: ring, isRingDoubted: false });
    },
    'dm-call-state'({ withUserId, roomId, participantIds }) {
      const { dmCalls } = state();
      if (roomId && participantIds.length) {
        patch(store, { dmCalls: withKey(dmCalls, withUserId, { roomId, participantIds }) });
      } else if (!roomId || dmCalls.get(withUserId)?.roomId === roomId) {
        // The late end of an earlier call, which names its room, ends no other.
        patch(store, { dmCalls: withoutKey(dmCalls, withUserId) });
      }
      const ring = state().incomingCall;
      if (ring?.roomId !== roomId) return;
      // Another device has answered.
      if (participantIds.includes(selfId() ?? '')) endRing();
      else if (participantIds.includes(ring.from.userId)) patch(store, { isRingDoubted: false });
    },
    'call-cancelled'({ roomId, fromUserId }) {
      const ring = state().incomingCall;
      if (ring?.roomId !== roomId) options.onCallOver?.(roomId);
      if (ring?.roomId !== roomId || ring.from.userId !== fromUserId) return;
      endRing(ring.from);
      options.onCallCancelled?.(fromUserId, roomId, ring.kind);
    },
    'call-taken'({ roomId }) {
      // The device that has answered may get this frame, too: its call goes on.
      if (state().incomingCall?.roomId === roomId) endRing();
    },
    'conversation-list'({ conversations }) {
      for (const { kind, id, lastMessage } of conversations) {
        if (kind === 'dm' && !lastMessage) options.onOnlyCalls?.(id);
      }
    },
    'call-declined': (frame) => options.onCallDeclined?.(frame.byUserId, frame.roomId),
    'call-invite-reach': (frame) => options.onCallReach?.(frame.toUserId, frame.roomId, frame.reach),
    'call-no-answer': (frame) => options.onCallNoAnswer?.(frame.toUserId, frame.roomId),
    'call-promoted': (frame) => options.onCallPromoted?.(frame.roomId, frame.groupId),
    'callback-requests'({ requests, fresh }) {
      patch(store, { callbackRequests: requests });
      for (const id of fresh) {
        if (requests.some((r) => r.fromUserId === id)) options.onCallbackRequested?.(id);
      }
    },
    'callback-request-sent': ({ toUserId }) => options.onCallbackSent?.(toUserId),
    'call-event'({ event }) {
      const other = event.callerId === selfId() ? event.calleeId : event.callerId;
      const events = state().callEvents.get(other) ?? [];
      if (events.some((e) => e.id === event.id)) return;
      patch(store, { callEvents: withKey(state().callEvents, other, byTime([...events, event])) });
      // The event shows that the ring ended while this phone was disconnected.
      const { isRingDoubted, incomingCall: ring } = state();
      if (!isRingDoubted || ring?.from.userId !== event.callerId) return;
      if (event.outcome !== 'missed') return endRing();
      endRing(ring.from);
      options.onMissed?.(event.callerId);
    },
    'dm-history'({ withUserId, callEvents }) {
      if (!callEvents?.length) return;
      const byId = new Map((state().callEvents.get(withUserId) ?? []).map((e) => [e.id, e]));
      for (const event of callEvents) byId.set(event.id, event);
      patch(store, { callEvents: withKey(state().callEvents, withUserId, byTime(byId.values())) });
    },
    'friend-list'({ friends }) {
      const ids = new Set(friends.map((f) => f.userId));
      patch(store, {
        callEvents: pruneKeys(state().callEvents, ids),
        dmCalls: pruneKeys(state().dmCalls, ids),
        callbackRequests: withoutRequestsOf((id) => !ids.has(id)),
      });
    },
  };

  const api = apiOf(store, actions, store.get);

  return createSynchroniser({
    api,
    frames,
    handlers,
    reset() {
      joined = null;
      ended = [];
      store.reset();
    },
  });
}

export type CallInvites = ReturnType<typeof createCallInvites>;
