import type { IceServer } from '../../gateway/contracts';
import { type RoomLineHosts, SignalingClient } from '../../media/rooms/signalingClient';
import type { MediaStreams, MediaTrack, MediaTracks } from '../../platform/capture/mediaStreams';
import type { Network } from '../../platform/network/network';
import { batch } from '../../state/signal';
import { JOIN_TOKEN } from '../../vocabulary/config';
import { newId } from '../../vocabulary/ids';
import { MESH_PROTOCOL } from '../mesh/protocol';
import type { Mesh, MeshCallbacks, MeshOpener, RoomLine } from '../mesh/types';
import { MOBILE_CAMERA_CEILING_BPS } from '../mesh/videoCeilings';
import { CallMicrophone, type MicrophoneHosts } from './microphone';
import { Participants } from './participants';
import type { CallState } from './types';

export interface RoomHosts extends RoomLineHosts, MicrophoneHosts {
  readonly mediaStreams: Pick<MediaStreams, 'openMicrophone' | 'playAudio'>;
  readonly openMesh: MeshOpener;
  readonly network: Pick<Network, 'onReturn'>;
}

/** The owner of a room, which is called only while the room is open. */
interface RoomUser {
  readonly serverUrl: string;
  readonly name: string;
  getSessionId(): string | null;
  getIceServers(): readonly IceServer[];
  /** Whether the person wants to be heard and seen. */
  getSending(): Pick<CallState, 'micOn' | 'cameraOn'>;
  show(fields: Partial<CallState>): void;
  onNoMicrophone(isBlocked: boolean): void;
  onRejected(reason: string): void;
  /** A peer was disconnected and may come back; "absent": this phone was, too, and doesn't find them in the room. */
  onCutOff(peerId: string, userId: string | undefined, reason: 'absent' | 'restart'): void;
  onLeft(peerId: string): void;
}

/** One stay in a room: the socket to it, the connections to the others, and the microphone. */
export class CallRoom {
  private readonly line: SignalingClient;
  private readonly mesh: Mesh;
  private readonly microphone: CallMicrophone;
  private readonly people: Participants;
  /** The audio tracks that are being played, each with the function that stops it. */
  private readonly heard = new Map<MediaTrack, () => void>();
  private readonly clientId = newId();
  private readonly stopFollowingNetwork: () => void;
  private isOpen = true;
  private announced = '';

  constructor(
    readonly roomId: string,
    private readonly user: RoomUser,
    private readonly hosts: RoomHosts,
  ) {
    this.people = new Participants((participants) => user.show({ participants }));
    this.line = new SignalingClient(user.serverUrl, hosts);
    const roomLine: RoomLine = { onMessage() {}, send: (frame) => this.line.send(frame) };
    // Subscribers are told once of everything that a frame changes.
    this.line.onMessage = (frame) => batch(() => roomLine.onMessage(frame));
    this.mesh = hosts.openMesh(roomLine, user.getIceServers, this.callbacks(), {
      cameraCeilingBps: MOBILE_CAMERA_CEILING_BPS,
    });
    this.microphone = new CallMicrophone(hosts, {
      isOn: () => user.getSending().micOn,
      onGranted: (micGranted) => user.show({ micGranted }),
      onTrack: (track) => {
        void this.mesh.setMicTrack(track);
        this.announce();
      },
      onMissing: user.onNoMicrophone,
    });
    this.line.onOpen = () => {
      user.show({ connStatus: 'connected' });
      this.join();
    };
    this.line.onClose = () => user.show({ connStatus: 'disconnected' });
    this.stopFollowingNetwork = hosts.network.onReturn(() => this.line.networkReturned());
  }

  /**
   * Joins at once: the others are heard while the permission for the microphone is still being asked for. Resolves when
   * the microphone is open, or can't be had.
   */
  enter(): Promise<void> {
    this.user.show({ connStatus: 'connecting' });
    this.line.connect();
    return this.microphone.open();
  }

  sendVideo(track: MediaTrack | null): Promise<void> {
    return this.mesh.setOutboundVideo(track);
  }

  /** Tells the others what this phone sends, when that or their number has changed. */
  announce(): void {
    const { cameraOn, ...wanted } = this.user.getSending();
    this.microphone.update();
    const micOn = wanted.micOn && this.microphone.isLive;
    const news = [this.people.size, micOn, cameraOn].join();
    if (news === this.announced) return;
    this.announced = news;
    this.mesh.sendState({ videoOn: cameraOn, micOn, sharing: null, cameraOn });
  }

  close(): void {
    this.isOpen = false;
    this.stopFollowingNetwork();
    this.mesh.close();
    this.line.close();
    this.microphone.close();
    for (const silence of this.heard.values()) silence();
    this.heard.clear();
  }

  private join(): void {
    const { user, roomId, clientId } = this;
    this.line.send({
      type: 'join',
      room: roomId,
      name: user.name,
      token: JOIN_TOKEN || undefined,
      clientId,
      protocol: MESH_PROTOCOL,
      sessionId: user.getSessionId() ?? undefined,
    });
  }

  private callbacks(): MeshCallbacks {
    const { people, user } = this;
    const current =
      <A extends readonly unknown[]>(act: (...args: A) => void) =>
      (...args: A) => {
        if (this.isOpen) act(...args);
      };
    return {
      onPeerJoined: current((id, peer) => people.join(id, peer)),
      onPeerLeft: current((id) => {
        people.leave(id);
        user.onLeft(id);
      }),
      onPeerReconnecting: current((id, reason) => {
        const person = people.get(id);
        people.leave(id);
        if (person) user.onCutOff(id, person.userId, reason);
      }),
      onPeerConnectionState: current((id, state) => people.setConnection(id, state)),
      onPeerState: current((id, state) => people.setState(id, state)),
      onRemoteStream: current((id, stream) => {
        this.hear(stream);
        people.setStream(id, stream);
      }),
      onRemoteScreenStream: current((id, stream) => people.setScreenStream(id, stream)),
      onReleaseStream: (stream) => {
        for (const track of stream.getAudioTracks()) {
          this.heard.get(track)?.();
          this.heard.delete(track);
        }
      },
      onRejected: current((reason) => user.onRejected(reason)),
    };
  }

  /**
   * Sound is played independently of the tiles, so that people are heard whatever is on the screen. Each track is
   * played by itself: the browser stays silent on tracks that are added to a stream later, such as the sound of a
   * shared screen.
   */
  private hear(stream: MediaTracks): void {
    for (const track of stream.getAudioTracks()) {
      if (!this.heard.has(track)) this.heard.set(track, this.hosts.mediaStreams.playAudio(track));
    }
  }
}
