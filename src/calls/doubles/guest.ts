import type { createFakeRooms, RoomSocket } from '../../media/doubles/rooms';
import { SignalingClient } from '../../media/rooms/signalingClient';
import type { MediaTrack, MediaTracks } from '../../platform/capture/mediaStreams';
import { pause, systemClock } from '../../platform/clock';
import { showSign, soundSign, watch } from '../../platform/doubles/signs';
import { connectPeer, type PeerConnection } from '../../platform/network/webrtc';
import { MeshConnection } from '../mesh/meshConnection';
import { MESH_PROTOCOL } from '../mesh/protocol';
import type { ConnectionState, MeshCallbacks } from '../mesh/types';

/** What one guest sees and hears of another: the number of the sign in each medium, null where there is none. */
export interface Impression {
  readonly voice: number | null;
  readonly camera: number | null;
  readonly screen: number | null;
}

/** Long enough for a picture and a tone to arrive at a busy machine. */
const LOOK_MS = 1000;

interface Tile {
  readonly name: string;
  readonly connection: ConnectionState;
  readonly stream: MediaTracks | null;
  readonly screenStream: MediaTracks | null;
}

const MEDIA = ['voice', 'camera', 'screen'] as const;
export type Medium = (typeof MEDIA)[number];

// Shortens the pause before a reconnect, so that tests don't wait for it.
const impatient = {
  ...systemClock,
  setTimer: (ms: number, fn: () => void) => systemClock.setTimer(ms / 20, fn),
};

/** A participant with a mesh, and with numbered pictures and tones in place of microphone, camera and screen. */
export class Guest {
  private readonly tiles = new Map<string, Tile>();
  readonly presses: unknown[] = [];
  private readonly connections: PeerConnection[] = [];
  private readonly tracks: Record<Medium, MediaTrack | null> = { voice: null, camera: null, screen: null };
  private line: SignalingClient | null = null;
  private socket: RoomSocket | null = null;
  private mesh: MeshConnection | null = null;

  private onStream: (stream: MediaTracks) => void = () => {};

  constructor(
    readonly name: string,
    private readonly firstSign: number,
    private readonly rooms: ReturnType<typeof createFakeRooms>,
    private readonly protocol = MESH_PROTOCOL,
  ) {}

  get isIn(): boolean {
    return this.mesh !== null;
  }

  /** What the others should see and hear of this guest. */
  get shown(): Impression {
    const sign = (medium: Medium) => (this.tracks[medium] ? this.firstSign + MEDIA.indexOf(medium) : null);
    return { voice: sign('voice'), camera: sign('camera'), screen: sign('screen') };
  }

  join(): void {
    const openSocket = (url: string) => {
      this.socket = this.rooms(url);
      return this.socket;
    };
    const line = new SignalingClient('', { clock: impatient, openSocket });
    const connect: typeof connectPeer = (servers) => {
      const connection = connectPeer(servers);
      this.connections.push(connection);
      return connection;
    };
    const hosts = { clock: systemClock, connectPeer: connect };
    const mesh = new MeshConnection(line, () => [], this.callbacks(), {}, hosts);
    const { name, protocol } = this;
    line.onOpen = () => line.send({ type: 'join', room: 'attic', clientId: name, name, protocol });
    this.line = line;
    this.mesh = mesh;
    void mesh.setMicTrack(this.tracks.voice);
    void mesh.setOutboundVideo(this.tracks.camera);
    void mesh.setScreenVideo(this.tracks.screen);
    this.announce();
    line.connect();
  }

  leave(): void {
    this.mesh?.close();
    this.line?.close();
    this.mesh = this.line = null;
    this.tiles.clear();
  }

  breakLine(isNoticed = true): void {
    this.socket?.break(isNoticed);
  }

  /** Turns a medium on or off; resolves when all connections have the change. */
  async turn(medium: Medium, isOn: boolean): Promise<void> {
    const sign = this.firstSign + MEDIA.indexOf(medium);
    this.tracks[medium]?.stop();
    const track = isOn ? (medium === 'voice' ? soundSign(sign) : showSign(sign)) : null;
    this.tracks[medium] = track;
    this.announce();
    if (medium === 'voice') await this.mesh?.setMicTrack(track);
    else if (medium === 'camera') await this.mesh?.setOutboundVideo(track);
    else await this.mesh?.setScreenVideo(track);
  }

  /** Shares the sound of the screen. */
  async shareSound(): Promise<void> {
    await this.mesh?.setScreenAudio(soundSign(this.firstSign + MEDIA.length));
  }

  /** Sends a press to somebody's shared screen; false when it was dropped. */
  press(name: string, press: object): boolean {
    const [id = ''] = [...this.tiles].find(([, tile]) => tile.name === name) ?? [];
    return this.mesh?.sendControlInput(id, press) ?? false;
  }

  restartIce(): void {
    for (const connection of this.connections) {
      if (connection.connectionState !== 'closed') connection.restartIce();
    }
  }

  /** Connections that are still open; after leaving there should be none. */
  get remains(): readonly PeerConnection[] {
    return this.connections.filter(({ connectionState }) => connectionState !== 'closed');
  }

  end(): void {
    this.leave();
    for (const medium of MEDIA) void this.turn(medium, false);
  }

  /** The next stream that somebody sends to this guest. */
  firstStream(): Promise<MediaTracks> {
    return new Promise((come) => {
      this.onStream = come;
    });
  }

  /** What this guest sees and hears of everybody else, by their names, within a second from now. */
  async look(): Promise<Readonly<Record<string, Impression>>> {
    const tiles = [...this.tiles.values()];
    const watchers = tiles.map(({ stream, screenStream }) => ({
      main: stream && watch(stream),
      screen: screenStream && watch(screenStream),
    }));
    await pause(systemClock, LOOK_MS);
    const seen = watchers.map(({ main, screen }, at) => {
      const impression: Impression = {
        voice: main?.hear() ?? null,
        camera: main?.see() ?? null,
        screen: screen?.see() ?? null,
      };
      main?.stop();
      screen?.stop();
      // Marks guests who are listed twice or aren't connected, so that comparisons fail.
      const { name, connection } = tiles[at]!;
      const isTwice = tiles.findIndex((tile) => tile.name === name) !== at;
      return [
        `${name}${isTwice ? ' again' : ''}${connection === 'connected' ? '' : ` (${connection})`}`,
        impression,
      ];
    });
    return Object.fromEntries(seen);
  }

  private announce(): void {
    const { voice, camera, screen } = this.tracks;
    const cameraOn = camera !== null;
    this.mesh?.sendState({ videoOn: cameraOn, micOn: voice !== null, cameraOn, sharing: screen && {} });
  }

  private callbacks(): MeshCallbacks {
    const change = (id: string, news: Partial<Tile>) => {
      const tile = this.tiles.get(id) ?? { name: '?', connection: 'new', stream: null, screenStream: null };
      this.tiles.set(id, { ...tile, ...news });
    };
    const forget = (id: string) => void this.tiles.delete(id);
    return {
      onPeerJoined: (id, { name }) => change(id, { name }),
      onPeerLeft: forget,
      onPeerReconnecting: forget,
      onPeerConnectionState: (id, connection) => {
        const isOver = ['closed', 'failed', 'new'].includes(connection);
        change(id, { connection, ...(isOver && { stream: null, screenStream: null }) });
      },
      onRemoteStream: (id, stream) => {
        change(id, { stream });
        this.onStream(stream);
      },
      onRemoteScreenStream: (id, screenStream) => change(id, { screenStream }),
      onControlInput: (_id, press) => void this.presses.push(press),
      onPeerState() {},
      onReleaseStream() {},
      onRejected() {},
    };
  }
}
