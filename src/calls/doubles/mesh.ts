import type { MediaTrack, MediaTracks } from '../../platform/mediaStreams';
import type { Mesh, MeshCallbacks, MeshOpener, MeshOptions, PeerMediaState, RoomLine } from '../mesh/types';

/** A mesh without connections: the test plays the others through `callbacks`. */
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
  ) {}

  setLocalStream(stream: MediaTracks | null) {
    this.mic = stream?.getAudioTracks()[0] ?? null;
    this.video = stream?.getVideoTracks()[0] ?? null;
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

  async collectStats() {
    return new Map();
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
