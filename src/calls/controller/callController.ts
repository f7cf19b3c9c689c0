// The engine behind the phone's one call: the person's actions, and what has to follow by itself.
import type { Gateway } from '../../gateway/gatewaySyncs';
import type { Dialogs } from '../../platform/screen/dialogs';
import { batch } from '../../state/signal';
import { apiOf, patch } from '../../state/store';
import { subscribeToAll } from '../../state/subscribeToAll';
import { LIVE_WAIT_MS } from '../../vocabulary/chat/timing';
import { newId } from '../../vocabulary/ids';
import type { RequestEntry } from '../../vocabulary/people/people';
import type { CallInvites } from '../callInvites';
import { type LiveCallLog, ringToAutoDecline, ringToTimeOut } from '../callLog';
import { createAsk } from './ask';
import { CrossedCalls } from './crossedCalls';
import { createEventRooms } from './eventRooms';
import { createMembership } from './membership';
import { createNotices } from './notices';
import { answersToRing } from './placedRing';
import { RingTimeout } from './ringTimeout';
import { RunningCall, type RunningCallHosts } from './runningCall';
import type { CallActions } from './types';

export interface ControllerHosts extends RunningCallHosts {
  readonly dialogs: Pick<Dialogs, 'alert'>;
  /** Called when the person has missed a friend's call. */
  readonly onMissedCall: (friend: RequestEntry) => void;
}

export function createCallController(gateway: Gateway, invites: CallInvites, hosts: ControllerHosts) {
  const { clock, syncs, friends } = gateway;
  const { appState, session } = hosts;
  const { showNotice } = hosts.notices;
  const { notify, drop: dropNotices } = createNotices(appState, showNotice);
  const ask = createAsk(hosts.dialogs);
  const call = new RunningCall(gateway, invites, hosts);
  const { windows, newest } = syncs.dms.threads;
  const readCalls = (friendId: string) => windows.askNewest(friendId, { withUserId: friendId });
  const rings = new RingTimeout(invites, clock, ({ from }) => readCalls(from.userId));
  const crossed = new CrossedCalls(call, invites, clock);
  const events = createEventRooms({ gateway, call, appState, notify, ask });
  const membership = createMembership(gateway, call);
  let authEpoch = session.get().authEpoch;

  /**
   * Checks the connection before a frame that somebody waits for, as it may be dead without the phone knowing. Until it
   * answers, frames wait for it or for the next one.
   */
  const tryLine = () => hosts.connection().verifyLiveness();

  const beginDirect = (
    friend: RequestEntry,
    roomId: string,
    log: Pick<LiveCallLog, 'direction' | 'kind' | 'joined'>,
    onEmpty?: () => void,
  ) =>
    call.begin({
      roomId,
      onEmpty,
      about: { withFriend: friend },
      log: { ...log, withUserId: friend.userId },
      sayLeave: () => invites.api.sendDmCallLeave(friend.userId),
    });

  async function place(friend: RequestEntry): Promise<void> {
    const { userId } = friend;
    const roomId = newId();
    beginDirect(friend, roomId, { direction: 'outgoing', kind: 'voice' });
    tryLine();
    const isLive = await gateway.awaitLive(LIVE_WAIT_MS);
    // This call may have ended meanwhile, and another begun.
    if (call.log?.roomId !== roomId) return;
    if (!isLive || !invites.api.inviteToCall(userId, roomId, 'voice')) {
      call.end("You appear to be offline — the call wasn't placed.");
      return;
    }
    call.noteInvited();
    invites.api.sendDmCallJoin(userId, roomId);
  }

  const joinDirect = (friend: RequestEntry, roomId: string, onEmpty?: () => void) =>
    batch(() => {
      beginDirect(friend, roomId, { direction: 'outgoing', kind: 'voice', joined: true }, onEmpty);
      invites.api.sendDmCallJoin(friend.userId, roomId);
    });

  /** The server may need a while to notice that a phone has left, such as after a change of its network. */
  const ringInstead = (friend: RequestEntry) =>
    batch(() => {
      call.leave();
      void place(friend);
    });

  /** Whoever hangs up wants to be in no call: a late answer to an earlier press on "Join" would open the microphone. */
  const hangUp = () => {
    call.leave();
    syncs.events.api.withdrawJoins();
  };

  const actions: CallActions = {
    startCall(friend) {
      if (call.isOn) return;
      const running = invites.api.dmCalls.get(friend.userId);
      // The friend waits in a running call, and would refuse another one.
      if (running?.participantIds.includes(friend.userId)) {
        joinDirect(friend, running.roomId, () => ringInstead(friend));
      } else void place(friend);
    },
    acceptIncoming() {
      const ring = invites.api.incomingCall;
      if (!ring || call.isOn || rings.check()) return;
      const { from, roomId, kind } = ring;
      tryLine();
      batch(() => {
        invites.api.clearIncomingCall();
        beginDirect(from, roomId, { direction: 'incoming', kind });
        invites.api.sendDmCallJoin(from.userId, roomId);
      });
    },
    declineIncoming() {
      const ring = invites.api.incomingCall;
      if (!ring) return;
      tryLine();
      invites.api.refuseRing(ring, 'declined');
    },
    joinDmCall(friend, roomId) {
      if (!call.isOn) joinDirect(friend, roomId);
    },
    joinVoiceChannel({ id: communityId }, { id: channelId, kind, roomId }) {
      if (call.isOn || kind !== 'voice') return;
      if (!roomId) return showNotice("This voice channel isn't ready yet.");
      const { sendVoiceJoin, sendVoiceLeave } = syncs.communities.api;
      batch(() => {
        const stopAwaiting = membership.awaitEntry(channelId);
        const sayLeave = () => {
          stopAwaiting();
          sendVoiceLeave(communityId, channelId);
        };
        call.begin({ roomId, about: { voiceChannel: { communityId, channelId } }, sayLeave });
        sendVoiceJoin(communityId, channelId);
      });
    },
    joinGroupCall({ id: groupId, roomId }) {
      if (call.isOn) return;
      if (!roomId) return showNotice("This group call isn't ready yet.");
      const { sendGroupCallJoin, sendGroupCallLeave } = syncs.groups.api;
      batch(() => {
        call.begin({
          roomId,
          about: { groupCall: { groupId } },
          sayLeave: () => sendGroupCallLeave(groupId),
        });
        sendGroupCallJoin(groupId);
      });
    },
    leave() {
      if (call.isOn) tryLine();
      hangUp();
    },
    leaveAtOnce: hangUp,
    toggleMic: () => patch(call.store, { micOn: !call.state.micOn }),
    toggleCamera() {
      if (call.isOn) call.camera.toggle();
    },
    flipCamera: call.camera.flip,
    notify,
  };

  function followRing(): void {
    const { incomingCall: ring, clearIncomingCall, refuseRing, noteTold } = invites.api;
    if (ring && ring.roomId === call.log?.roomId) {
      // The ring belongs to the call that is running now.
      clearIncomingCall();
    } else if (ring && !crossed.take(ring) && ringToAutoDecline(ring, call.isOn)) {
      // The friend was cut off from this very call, maybe without this phone knowing, and calls again. A call of more
      // people goes on.
      if (call.log?.withUserId === ring.from.userId && !call.log.group) call.leave();
      else if (!call.checkAlone()) refuseRing(ring, 'busy');
    }
    const { incomingCall, untold } = invites.api;
    // Not while another call rings: the notice would seem to be about that one, and disappear with the answer.
    if (!incomingCall && untold.length > 0) {
      noteTold();
      showNotice(untold.map(({ displayName }) => `Missed call from ${displayName}`).join('\n'));
    }
    rings.follow(ringToTimeOut(incomingCall, call.isOn));
    rings.followDoubt(invites.api.isRingDoubted);
  }

  const settle = () =>
    batch(() => {
      call.settle();
      crossed.settle();
      followRing();
      events.follow(authEpoch);
    });

  const followAccount = () => {
    const account = session.get();
    if (account.phase === 'signed-out') call.leave();
    if (account.authEpoch === authEpoch) return;
    authEpoch = account.authEpoch;
    dropNotices();
    settle();
  };

  return {
    api: apiOf(call.store, actions, call.store.get),
    answers: {
      ...answersToRing({ ...hosts, call, crossed, invites, friends, ask }),
      onOnlyCalls(friendId: string) {
        // Some servers send no texts with their list, and a new list after each read mark.
        if (windows.at(friendId).place !== 'present' || !newest.known.get(friendId)) readCalls(friendId);
      },
    },
    onEventRoom: events.onEventRoom,
    /** Returns the function that ends the controller together with its call. */
    start(): () => void {
      const ends = [
        subscribeToAll(call.store, invites, events, hosts.prefs)(settle),
        membership.start(),
        session.subscribe(followAccount),
        appState.onChange((phase) => {
          if (phase !== 'active') return;
          call.catchUp();
          rings.check();
        }),
      ];
      settle();
      return () => {
        call.leave();
        for (const end of ends) end();
        rings.follow(null);
        rings.followDoubt(false);
        events.dispose();
        dropNotices();
      };
    },
  };
}
