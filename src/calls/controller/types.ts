import type { MediaTracks } from '../../platform/capture/mediaStreams';
import type { Channel, ChannelRef, Community } from '../../vocabulary/community/communities';
import type { Group, RequestEntry } from '../../vocabulary/people/people';
import type { EventCallBinding } from '../eventCallBinding';
import type { ConnectionState } from '../mesh/types';

/** "ringing-out" until somebody else is in the call that this phone has placed. */
type CallPhase = 'idle' | 'ringing-out' | 'active';

/** One device of another person in the room. */
export interface CallParticipant {
  /** The id of their connection to the room; it changes when they reconnect. */
  readonly id: string;
  /** Stays the same when they reconnect. */
  readonly clientId?: string;
  readonly name: string;
  readonly userId?: string;
  /** The version of the mesh protocol that their client speaks. */
  readonly protocol?: number;
  /** Their voice and camera. */
  readonly stream: MediaTracks | null;
  readonly hasVideo: boolean;
  readonly videoTrackId: string | null;
  readonly screenStream: MediaTracks | null;
  readonly hasScreenVideo: boolean;
  readonly screenTrackId: string | null;
  readonly videoOff: boolean;
  readonly micOff: boolean;
  /** Null while they share nothing. */
  readonly sharing: unknown;
  readonly connState: ConnectionState;
}

export interface CallState {
  readonly phase: CallPhase;
  /** The other person of a one-to-one call. */
  readonly withFriend: RequestEntry | null;
  /** The friend was disconnected, and may be back at any moment. */
  readonly isFriendAwaited: boolean;
  /** How the called person can be reached, as the server says. */
  readonly ringReach: string | null;
  readonly voiceChannel: ChannelRef | null;
  readonly groupCall: { readonly groupId: string } | null;
  readonly eventCall: EventCallBinding | null;
  /** When somebody else came into a one-to-one call, or this phone into a room where others may be. */
  readonly metAt: number | null;
  /** Since when the call's time is counted. */
  readonly talkingSince: number | null;
  /** By the id of their connection, in the order in which they joined. */
  readonly participants: ReadonlyMap<string, CallParticipant>;
  /** The state of the socket to the room, through which the participants find one another. */
  readonly connStatus: 'connecting' | 'connected' | 'disconnected';
  /** What the person has chosen; without a microphone nobody hears them all the same. */
  readonly micOn: boolean;
  readonly micGranted: boolean;
  /** Whether the person has turned the camera on. `cameraOn` follows once the others receive its picture. */
  readonly isCameraWanted: boolean;
  readonly cameraOn: boolean;
  readonly cameraFacing: 'user' | 'environment';
  readonly cameraStream: MediaTracks | null;
  readonly cameraTrackId: string | null;
}

/** None of these throws. While a call runs, no other one can be started or joined. */
export interface CallActions {
  startCall(friend: RequestEntry): void;
  /** Accepting and declining are about the call that rings. */
  acceptIncoming(): void;
  declineIncoming(): void;
  /** Joins the call that runs in a direct conversation. */
  joinDmCall(friend: RequestEntry, roomId: string): void;
  joinVoiceChannel(community: Pick<Community, 'id'>, channel: Pick<Channel, 'id' | 'kind' | 'roomId'>): void;
  joinGroupCall(group: Pick<Group, 'id' | 'roomId'>): void;
  leave(): void;
  /** Leaves without checking the connection first, for when that is about to be closed. */
  leaveAtOnce(): void;
  toggleMic(): void;
  toggleCamera(): void;
  flipCamera(): void;
  /** Shows a notice now, or when the app is next in front if the notice is still valid then. */
  notify(message: string, isStillValid?: () => boolean): void;
}

/** The one call of this phone, as the screens read it: `useStore(phone.calls.call, ({ phase }) => phase)`. */
export interface MobileCall extends CallState, CallActions {}

export const NO_CALL: CallState = {
  phase: 'idle',
  withFriend: null,
  isFriendAwaited: false,
  ringReach: null,
  voiceChannel: null,
  groupCall: null,
  eventCall: null,
  metAt: null,
  talkingSince: null,
  participants: new Map(),
  connStatus: 'connecting',
  micOn: true,
  micGranted: false,
  isCameraWanted: false,
  cameraOn: false,
  cameraFacing: 'user',
  cameraStream: null,
  cameraTrackId: null,
};

/** Where the sound of a call comes out. */
export interface AudioSession {
  readonly speakerOn: boolean;
  /** False where the system alone decides; there is nothing to press then. */
  readonly canChoose: boolean;
  toggleSpeaker(): void;
}
