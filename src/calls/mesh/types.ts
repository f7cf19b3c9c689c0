import type { Frame } from '../../gateway/contracts';
import type { MediaTrack, MediaTracks } from '../../platform/capture/mediaStreams';
import type { IceServer, PeerConnection } from '../../platform/network/webrtc';

/** What the mesh needs of the room's `SignalingClient`, whose frames it takes over. */
export interface RoomLine {
  onMessage: (frame: Frame) => void;
  send(frame: Frame): void;
}

/** What a participant sends, as they announce it. */
export interface PeerMediaState {
  readonly videoOn: boolean;
  readonly micOn: boolean;
  readonly cameraOn: boolean;
  /** Null while they share nothing. The clients that share define what else it contains. */
  readonly sharing: unknown;
}

export interface JoinedPeer {
  readonly name: string;
  /** False for a participant who was in the room before this client. */
  readonly isNew: boolean;
  /** Stays the same when the participant reconnects. */
  readonly clientId?: string | undefined;
  readonly protocol?: number | undefined;
  readonly userId?: string | undefined;
}

export type ConnectionState = PeerConnection['connectionState'];

/** What the mesh tells about the others in the room, each by the id of their connection to it. */
export interface MeshCallbacks {
  /** Also called for a known participant whose connection was made again; the state "new" follows. */
  onPeerJoined(peerId: string, peer: JoinedPeer): void;
  onPeerLeft(peerId: string, name: string): void;
  /**
   * A participant was disconnected and may come back under another id: the room said so ("restart"), or they were
   * missing when this client reconnected itself ("absent"). `onPeerLeft` follows once the room gives them up.
   */
  onPeerReconnecting(peerId: string, reason: 'absent' | 'restart', name: string): void;
  onPeerConnectionState(peerId: string, state: ConnectionState): void;
  onPeerState(peerId: string, state: PeerMediaState): void;
  /**
   * Their voice and camera. Called again, with the same stream, whenever its tracks change. The tracks exist before
   * anything is sent on them; `onPeerState` tells what is sent.
   */
  onRemoteStream(peerId: string, stream: MediaTracks): void;
  /** Their shared screen, in the same way. */
  onRemoteScreenStream(peerId: string, stream: MediaTracks): void;
  /** Nobody sends on this stream any more. */
  onReleaseStream(stream: MediaTracks): void;
  /** The room refused the join. */
  onRejected(reason: string): void;

  // The phone doesn't use the callbacks from here on.
  onSelfId?(selfId: string): void;
  onChat?(message: { from: string; name: string; text: string; ts: number }): void;
  onPeerTyping?(peerId: string, name: string, isTyping: boolean): void;
  onReaction?(peerId: string, name: string, emoji: string): void;
  onHand?(peerId: string, name: string, up: boolean): void;
  onControlRequest?(peerId: string, name: string): void;
  onControlGrant?(peerId: string, name: string): void;
  onControlRevoke?(peerId: string, name: string): void;
  onControlDeny?(peerId: string, name: string, reason?: 'not-allowed'): void;
  /** The mesh doesn't check whether control was granted. */
  onControlInput?(peerId: string, message: unknown): void;
}

export interface MeshOptions {
  /** The most that this device's camera may send, in bits a second. */
  readonly cameraCeilingBps?: number;
}

/** The connections of this device to everybody else in one room, as the call that owns them uses them. */
export interface Mesh {
  /** `setMicTrack` and `setOutboundVideo` resolve when everybody is sent the track, or has gone; they never reject. */
  setMicTrack(track: MediaTrack | null): Promise<void>;
  setOutboundVideo(track: MediaTrack | null): Promise<void>;
  /** Tells the room now, and everybody who comes later. */
  sendState(state: PeerMediaState): void;
  /** Ends every connection. This device's tracks and the socket to the room still belong to the caller. */
  close(): void;
}

/** The caller has to join the room itself, whenever the socket opens. ICE servers are read for each connection. */
export type MeshOpener = (
  line: RoomLine,
  getIceServers: () => readonly IceServer[],
  callbacks: MeshCallbacks,
  options?: MeshOptions,
) => Mesh;
