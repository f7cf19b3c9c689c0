import type { MediaTrack } from '../../platform/capture/mediaStreams';
import type {
  JoinedPeer,
  Mesh,
  MeshCallbacks,
  MeshOpener,
  MeshOptions,
  PeerMediaState,
  RoomLine,
} from '../mesh/types';

/** A mesh that is connected with everybody at once. People come and go by frames of the room, or when the test calls `callbacks`. */
export class FakeMesh implements Mesh {
  mic: MediaTrack | null = null;
  video: MediaTrack | null = null;
  /** Oldest first. */
  readonly states: PeerMediaState[] = [];
  isClosed = false;

  constructor(
    readonly line: RoomLine,
    readonly callbacks: MeshCallbacks,
    readonly options: MeshOptions,
  ) {
    line.onMessage = (frame) => this.hear(frame);
  }

  // biome-ignore lint/suspicious/noExplicitAny: frames of a room that the test has made itself
  private hear(frame: any) {
    const { callbacks } = this;
    const meet = (isNew: boolean) => (peer: { id: string } & JoinedPeer) => {
      callbacks.onPeerJoined(peer.id, { ...peer, isNew });
      callbacks.onPeerConnectionState(peer.id, 'connected');
    };
    if (frame.type === 'peers') frame.peers.forEach(meet(false));
    if (frame.type === 'peer-joined') meet(true)(frame.peer);
    if (frame.type === 'peer-left') callbacks.onPeerLeft(frame.id, '');
    if (frame.type === 'peer-reconnecting') callbacks.onPeerReconnecting(frame.id, 'restart', '');
    if (frame.type === 'rejected') callbacks.onRejected(frame.reason);
  }

  async setMicTrack(track: MediaTrack | null) {
    this.mic = track;
  }

  async setOutboundVideo(track: MediaTrack | null) {
    this.video = track;
  }

  sendState(state: PeerMediaState) {
    this.states.push(state);
  }

  close() {
    this.isClosed = true;
  }
}

/** An opener and the meshes it has opened, oldest first. */
export function createFakeMeshes(): { open: MeshOpener; meshes: FakeMesh[] } {
  const meshes: FakeMesh[] = [];
  return {
    meshes,
    open(line, _getIceServers, callbacks, options = {}) {
      const mesh = new FakeMesh(line, callbacks, options);
      meshes.push(mesh);
      return mesh;
    },
  };
}
