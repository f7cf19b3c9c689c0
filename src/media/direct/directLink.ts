import type { Frame } from '../../gateway/contracts';
import type { Clock } from '../../platform/clock';
import type {
  DataChannel,
  IceCandidate,
  IceServer,
  PeerConnection,
  PeerConnector,
} from '../../platform/network/webrtc';
import { readRoomFrame } from '../rooms/roomFrames';
import { type RoomLineHosts, SignalingClient } from '../rooms/signalingClient';
import { breaking, FileChannelError } from './fileChannelError';

export interface LinkHosts extends RoomLineHosts {
  readonly clock: Clock;
  readonly connectPeer: PeerConnector;
}

export interface RoomOptions {
  readonly serverUrl: string;
  readonly room: string;
  /** The name that the other participants see. */
  readonly name: string;
  readonly joinToken: string | null;
  /** Called at each join. */
  readonly getSessionId: () => string | null;
  readonly iceServers: readonly IceServer[];
}

const LABEL = 'file';

/**
 * Connects to one other device through a signaling room and opens a data channel to it. A failed connection isn't
 * restored.
 */
export class DirectLink {
  onChannel: (channel: DataChannel) => void = () => {};
  onFailure: (error: FileChannelError) => void = () => {};

  private readonly signaling: SignalingClient;
  private readonly clientId: string;
  private peerId: string | null = null;
  private peer: PeerConnection | null = null;
  /** ICE candidates that arrived before the remote description, which must be set first. */
  private early: IceCandidate[] = [];
  private closed = false;

  constructor(
    private readonly options: RoomOptions & { readonly offers: boolean },
    private readonly hosts: LinkHosts,
  ) {
    const random = Math.random().toString(36).slice(2, 10);
    this.clientId = `f-${hosts.clock.now().toString(36)}-${random}`;
    this.signaling = new SignalingClient(options.serverUrl, hosts);
    this.signaling.onOpen = () => this.join();
    this.signaling.onMessage = (frame) => {
      breaking('signaling step failed', () => this.hear(frame)).catch((error) => this.fail(error));
    };
  }

  open(): void {
    this.signaling.connect();
  }

  close(): void {
    this.closed = true;
    this.signaling.close();
    this.peer?.close();
  }

  private fail(error: FileChannelError): void {
    if (!this.closed) this.onFailure(error);
  }

  private join(): void {
    const { room, name, joinToken, getSessionId } = this.options;
    this.signaling.send({
      type: 'join',
      room,
      name,
      token: joinToken || undefined,
      clientId: this.clientId,
      sessionId: getSessionId() ?? undefined,
    });
  }

  private hear(received: Frame): void | Promise<void> {
    const frame = readRoomFrame(received);
    switch (frame?.type) {
      case 'peers': {
        // An earlier connection of this very device may still be listed.
        const other = frame.peers.find(({ id, clientId }) => id !== frame.self && clientId !== this.clientId);
        return other && this.meet(other.id);
      }
      case 'peer-joined':
        return this.meet(frame.peer.id);
      case 'peer-left':
        if (frame.id === this.peerId)
          throw new FileChannelError('connection', 'peer left', { resumable: true });
        return;
      case 'rejected':
        throw new FileChannelError('rejected', frame.reason, { resumable: true });
      case 'offer':
        this.peerId = frame.from;
        return this.answer(frame.sdp);
      case 'answer':
        if (this.peer && !this.peer.remoteDescription) return this.describe(this.peer, frame.sdp);
        return;
      case 'ice':
        if (this.peer?.remoteDescription) this.peer.addIceCandidate(frame.candidate).catch(() => {});
        else this.early.push(frame.candidate);
    }
  }

  /** A device that rejoins the room has a new id; the peer connection to it stays as it was. */
  private meet(peerId: string): void | Promise<void> {
    this.peerId = peerId;
    if (!this.options.offers || this.peer) return;
    return breaking('offer failed', async () => {
      const peer = this.connect();
      this.onChannel(peer.createDataChannel(LABEL, { ordered: true }));
      await peer.setLocalDescription(await peer.createOffer());
      this.signaling.send({ type: 'offer', to: this.peerId, sdp: peer.localDescription });
    });
  }

  private answer(offer: object): void | Promise<void> {
    if (this.options.offers || this.peer) return;
    return breaking('answer failed', async () => {
      const peer = this.connect();
      peer.onDataChannel = (channel) => {
        if (channel.label === LABEL) this.onChannel(channel);
      };
      await this.describe(peer, offer);
      await peer.setLocalDescription(await peer.createAnswer());
      this.signaling.send({ type: 'answer', to: this.peerId, sdp: peer.localDescription });
    });
  }

  private connect(): PeerConnection {
    const peer = this.hosts.connectPeer(this.options.iceServers);
    this.peer = peer;
    peer.onIceCandidate = (candidate) => this.signaling.send({ type: 'ice', to: this.peerId, candidate });
    peer.onConnectionStateChange = () => {
      if (peer.connectionState === 'failed') {
        this.fail(new FileChannelError('connection', 'ice/connection failed', { resumable: true }));
      }
    };
    return peer;
  }

  private async describe(peer: PeerConnection, description: object): Promise<void> {
    await peer.setRemoteDescription(description as RTCSessionDescriptionInit);
    for (const candidate of this.early.splice(0)) peer.addIceCandidate(candidate).catch(() => {});
  }

  /** The network path between the devices, for the log: it explains why a transfer was slow. */
  async path(): Promise<string> {
    const stats = await this.peer?.getStats();
    const entry = (id: unknown) => stats?.get(String(id));
    const transport = [...(stats?.values() ?? [])].find(({ type }) => type === 'transport');
    const pair = entry(transport?.selectedCandidatePairId);
    const [here, there] = [entry(pair?.localCandidateId), entry(pair?.remoteCandidateId)];
    return `${here?.candidateType ?? '?'}/${here?.protocol ?? '?'} -> ${there?.candidateType ?? '?'}`;
  }
}
