import type { Gateway } from '../../gateway/gatewaySyncs';
import type { GatewayConnection } from '../../gateway/line/connection';
import type { AppState } from '../../platform/appState';
import { batch } from '../../state/signal';
import { createStore, patch, type Readable } from '../../state/store';
import { setCallCameraState } from '../../state/stores/callCamera';
import type { NoticeBoard } from '../../state/stores/transientNotice';
import { RING_OUT_GRACE_MS, RING_TIMEOUT_MS } from '../../vocabulary/limits';
import type { AppPrefs } from '../../vocabulary/prefs';
import type { CallInvites } from '../callInvites';
import {
  type CallLogRecord,
  callLogRosterUpdate,
  concludedCallLog,
  type LiveCallLog,
  type Ring,
  ringCallLog,
} from '../callLog';
import { AloneRule } from './aloneRule';
import { CallCamera, type CallCameraHosts } from './callCamera';
import { CallRoom, type RoomHosts } from './callRoom';
import { Countdown } from './countdown';
import type { LastTalk } from './lastTalk';
import { connectedOnes, countOthers } from './participants';
import { type CallState, NO_CALL } from './types';

/** Who is signed in, and where. */
export interface CallAccount {
  readonly phase: 'checking' | 'signed-in' | 'signed-out';
  readonly serverUrl: string;
  readonly self: { readonly displayName: string } | null;
  readonly authEpoch: number;
}

export interface RunningCallHosts extends Omit<RoomHosts, 'clock' | 'mediaStreams'> {
  readonly mediaStreams: RoomHosts['mediaStreams'] & CallCameraHosts['mediaStreams'];
  readonly cameraFault: CallCameraHosts['cameraFault'];
  readonly appState: AppState;
  readonly notices: Pick<NoticeBoard, 'showNotice' | 'dismiss'>;
  readonly session: Readable<CallAccount>;
  readonly prefs: Readable<AppPrefs>;
  readonly lastTalk: LastTalk;
  readonly connection: () => Pick<
    GatewayConnection,
    'features' | 'getIceServers' | 'getSessionId' | 'verifyLiveness'
  >;
}

interface CallStart {
  readonly roomId: string;
  /** What kind of call it is, and with whom. */
  readonly about: Partial<Pick<CallState, 'withFriend' | 'voiceChannel' | 'groupCall'>>;
  /** Only for a call between two people. */
  readonly log?: Omit<LiveCallLog, 'roomId' | 'metAt' | 'talkingSince' | 'group'>;
  /** Tells the server that this device has left the call. */
  readonly sayLeave?: () => void;
  /** Called if nobody else is in the room of a joined call, or stays there. Without it, the call ends with a notice. */
  readonly onEmpty?: (() => void) | undefined;
}

/** How long a call that this phone has placed may ring. */
const RING_OUT_MS = RING_TIMEOUT_MS + RING_OUT_GRACE_MS;

/** How long a room may be empty after this phone has answered or joined; people are found much sooner. */
const FOUND_BY_MS = 20_000;

/** The same for a person who wants to reach the friend, wherever they are. */
const REACHED_BY_MS = 8000;

/** The same once the server has said that the friend left. */
const GONE_BY_MS = 1000;

/** A person who leaves within this time was already hanging up, and hasn't noticed that somebody came. */
const MET_MS = 1000;

const REJECTED: Readonly<Record<string, string>> = {
  'rate-limited': 'Too many attempts — try again shortly.',
  full: 'This call is full.',
  'session-expired': 'Your session expired — sign in again.',
  'session-revoked': 'This device was signed out.',
};

const MICROPHONE_BLOCKED =
  "Nobody hears you. Allow the microphone for Rozerivu in your browser's settings, then unmute.";

/** This phone has answered a call or joined a running one, instead of placing it. */
const cameSecond = (log: LiveCallLog | null): log is LiveCallLog =>
  log?.direction === 'incoming' || log?.joined === true;

/** The phone's one call, from its beginning to every way in which it can end. */
export class RunningCall {
  readonly store = createStore<CallState>(NO_CALL);
  readonly camera: CallCamera;
  private readonly alone: AloneRule;
  /** Runs while the call that this phone has placed is ringing. */
  private readonly ringOut: Countdown;
  /** Runs while nobody else is in the room of a call that this phone has answered or joined. */
  private readonly empty: Countdown;
  private room: CallRoom | null = null;
  private started: CallStart | null = null;
  private liveLog: LiveCallLog | null = null;
  /** The state of the invitation, for a call that this phone has placed. */
  private invitation: 'waiting' | 'sent' | null = null;

  constructor(
    private readonly gateway: Gateway,
    private readonly invites: Pick<CallInvites, 'api'>,
    private readonly hosts: RunningCallHosts,
  ) {
    const { clock } = gateway;
    this.camera = new CallCamera(hosts, {
      send: async (track) => this.room?.sendVideo(track),
      notice: hosts.notices.showNotice,
      onChange: () => {
        patch(this.store, this.camera.shown);
        this.shareCamera();
      },
    });
    const endAlone = () => this.end('Call ended — you were the only one left.');
    this.alone = new AloneRule(clock, endAlone, () => this.settle());
    this.ringOut = new Countdown(clock, () => this.end('No answer.'));
    this.empty = new Countdown(clock, () => {
      if (this.started?.onEmpty) this.started.onEmpty();
      else if (this.liveLog?.joined) endAlone();
      else this.endWithoutCaller();
    });
  }

  get state(): CallState {
    return this.store.get();
  }

  get isOn(): boolean {
    return this.state.phase !== 'idle';
  }

  /** Empty without a call. */
  get roomId(): string {
    return this.room?.roomId ?? '';
  }

  get log(): LiveCallLog | null {
    return this.liveLog;
  }

  /** How long the call that this phone has placed has been ringing, in ms. */
  get ringOutAge(): number {
    return this.ringOut.age;
  }

  begin(start: CallStart): void {
    const { roomId, about, log } = start;
    // A notice on how the last call ended would seem to be about this one.
    this.hosts.notices.dismiss();
    this.started = start;
    this.liveLog = log ? { ...log, roomId, metAt: null, talkingSince: null, group: false } : null;
    const rings = this.liveLog !== null && !cameSecond(this.liveLog);
    batch(() => {
      this.store.set({ ...NO_CALL, phase: rings ? 'ringing-out' : 'active', ...about });
      if (rings) {
        this.invitation = 'waiting';
        this.ringOut.start(RING_OUT_MS);
      }
      const microphone = this.enter(roomId);
      // Browsers open one device after the other, and the voice is worth more than the picture.
      if (log?.kind === 'video' && this.hosts.appState.current() === 'active') this.camera.start(microphone);
    });
  }

  /** To be called once the other person was invited, as ending the call then has to cancel the ring. */
  noteInvited(): void {
    this.invitation = 'sent';
  }

  /** When both people have called each other, the call goes on in the other person's room. */
  meetAt({ roomId, kind }: Ring): void {
    if (!this.liveLog) return;
    this.liveLog = { ...this.liveLog, roomId, kind, direction: 'incoming' };
    this.invitation = null;
    batch(() => {
      patch(this.store, { phase: 'active', ringReach: null });
      this.move(roomId);
    });
  }

  /** Continues the call in another room. */
  move(roomId: string): void {
    batch(() => {
      this.tearDown();
      void this.enter(roomId);
    });
  }

  leave(): void {
    if (!this.isOn) return;
    const { started, liveLog: log, invitation } = this;
    this.started = null;
    this.liveLog = null;
    this.invitation = null;
    batch(() => {
      if (log && invitation === 'sent' && log.metAt === null) {
        this.invites.api.cancelCall(log.withUserId, log.roomId);
      }
      started?.sayLeave?.();
      if (invitation !== 'waiting') this.record(concludedCallLog(log, this.gateway.clock.now()));
      this.tearDown();
      this.store.set(NO_CALL);
    });
  }

  /** Ends the call with a notice. `record` replaces the record that the call would leave. */
  end(notice: string, record: CallLogRecord | null = null): void {
    if (record) {
      this.record(record);
      this.liveLog = null;
    }
    this.leave();
    this.hosts.notices.showNotice(notice);
  }

  /** Ends a call that this phone has answered, but whose caller is gone. */
  endWithoutCaller(): void {
    const { liveLog: log } = this;
    // The caller was in the room for a moment while hanging up. Nobody has talked, so the call was missed.
    const hasMet = log?.direction === 'incoming' && log.metAt !== null;
    const record = hasMet ? ringCallLog({ ...log, from: { userId: log.withUserId } }, 'cancelled') : null;
    this.end(`${this.state.withFriend?.displayName || 'The caller'} is no longer there.`, record);
  }

  /** Ends the call if the person has been alone for too long; returns true then. */
  readonly checkAlone = (): boolean => this.alone.check();

  /** To be called when the device may have slept. */
  catchUp(): void {
    this.checkAlone();
    this.empty.check();
    this.ringOut.check();
  }

  /** Applies everything that follows from a change. */
  settle(): void {
    this.shareCamera();
    if (!this.isOn) {
      this.ringOut.stop();
      this.empty.stop();
      this.alone.reset();
      return;
    }
    const others = countOthers(this.state.participants, this.gateway.selfId());
    this.followRoster(others);
    if (this.state.phase !== 'ringing-out') this.ringOut.stop();
    const { autoLeaveWhenAlone } = this.hosts.prefs.get();
    const isEmpty =
      (autoLeaveWhenAlone || this.started?.onEmpty !== undefined) &&
      cameSecond(this.liveLog) &&
      this.liveLog.metAt === null &&
      this.state.connStatus === 'connected' &&
      !this.alone.isExpecting &&
      others === 0;
    // Another device of the person may be in the room, and still ring at the friend's.
    const mayRing = this.liveLog?.joined && this.state.participants.size > 0;
    const reachedBy = this.isFriendListed() ? REACHED_BY_MS : GONE_BY_MS;
    const foundBy = this.started?.onEmpty ? reachedBy : FOUND_BY_MS;
    const patience = mayRing ? RING_OUT_MS : foundBy;
    if (!isEmpty) this.empty.stop();
    else if (this.empty.length !== patience) this.empty.start(patience);
    this.alone.follow({
      others,
      oneToOne: this.state.withFriend !== null,
      connected: this.state.metAt !== null,
      enabled: autoLeaveWhenAlone,
    });
    patch(this.store, { isFriendAwaited: this.alone.isExpecting });
    this.room?.announce();
  }

  /** Whether the server says that the friend is in the direct call with this person. */
  private isFriendListed(): boolean {
    const friendId = this.liveLog?.withUserId ?? '';
    return this.invites.api.dmCalls.get(friendId)?.participantIds.includes(friendId) ?? false;
  }

  private hasBarelyMet(): boolean {
    const { liveLog: log, state, gateway } = this;
    return (
      cameSecond(log) &&
      log.metAt !== null &&
      gateway.clock.now() - log.metAt < MET_MS &&
      countOthers(state.participants, gateway.selfId()) === 0
    );
  }

  private followRoster(others: number): void {
    const { phase, metAt, connStatus, participants } = this.state;
    const now = this.gateway.clock.now();
    const { liveLog: log } = this;
    if (log) {
      const canTalk = countOthers(connectedOnes(participants), this.gateway.selfId()) > 0;
      const talkingSince = log.talkingSince ?? (canTalk ? this.hosts.lastTalk.since(log.roomId, now) : null);
      this.liveLog = { ...log, ...callLogRosterUpdate(log, others, now), talkingSince };
      patch(this.store, { metAt: this.liveLog.metAt, talkingSince });
    } else if (metAt === null && connStatus === 'connected') {
      patch(this.store, { metAt: now, talkingSince: now });
    }
    if (phase === 'ringing-out' && others > 0) patch(this.store, { phase: 'active' });
  }

  private enter(roomId: string): Promise<void> {
    const { session, connection, notices } = this.hosts;
    const { serverUrl, self } = session.get();
    const user = {
      serverUrl,
      name: self?.displayName || 'Me',
      getSessionId: () => connection().getSessionId(),
      getIceServers: () => connection().getIceServers(),
      getSending: this.store.get,
      show: (fields: Partial<CallState>) => patch(this.store, fields),
      onNoMicrophone: (isBlocked: boolean) => {
        patch(this.store, { micOn: false });
        notices.showNotice(isBlocked ? MICROPHONE_BLOCKED : 'Microphone unavailable — joined listen-only.');
      },
      onRejected: (reason: string) => this.end(REJECTED[reason] ?? "Couldn't join this call."),
      onCutOff: (peerId: string, userId: string | undefined, reason: 'absent' | 'restart') => {
        const isOther = !userId || userId !== this.gateway.selfId();
        if (isOther && reason === 'restart') this.alone.expect(peerId);
        else if (isOther) this.alone.expectRejoined();
        this.settle();
      },
      onLeft: (peerId: string) => {
        this.alone.giveUp(peerId);
        if (!this.hasBarelyMet()) this.settle();
        else if (this.started?.onEmpty) this.started.onEmpty();
        else this.endWithoutCaller();
      },
    };
    this.room = new CallRoom(roomId, user, { ...this.hosts, clock: this.gateway.clock });
    return this.room.enter();
  }

  private tearDown(): void {
    const { room } = this;
    this.room = null;
    room?.close();
    this.camera.reset();
    patch(this.store, { participants: NO_CALL.participants, connStatus: NO_CALL.connStatus });
  }

  private record(record: CallLogRecord | null): void {
    if (record) this.invites.api.sendCallLog(record);
  }

  private shareCamera(): void {
    setCallCameraState({ inCall: this.isOn, cameraOn: this.camera.isTaken });
  }
}
