import type { Frame } from '../../gateway/contracts';
import type { RoomMember } from '../../media/rooms/roomFrames';
import type { MediaTrack, MediaTracks } from '../../platform/capture/mediaStreams';
import { systemClock } from '../../platform/clock';
import { connectPeer, type IceServer, type SessionDescription } from '../../platform/network/webrtc';
import { VideoCodecPreference } from './codecPreference';
import { type MeshFrame, readMeshFrame } from './meshFrames';
import { type Introduction, MeshPeer, type MeshShare } from './meshPeer';
import type { PeerHosts } from './peerLink';
import { POLITE_IDPAIR_MIN_PROTOCOL } from './protocol';
import type { Slot } from './slots';
import type { StatsSample } from './stats';
import type { Mesh, MeshCallbacks, MeshOptions, PeerMediaState, RoomLine } from './types';
import type { ScreenDims } from './videoCeilings';

const UNNAMED = 'peer';
const EARLIER_IDS_KEPT = 8;

interface Local extends Readonly<Record<Slot, MediaTrack | null>> {
  readonly screenDims: ScreenDims | null;
}

/** Connects this device with every other participant in a room, with one connection each. */
export class MeshConnection implements Mesh {
  private readonly peers = new Map<string, MeshPeer>();
  private readonly share: MeshShare;
  private local: Local = { mic: null, screenAudio: null, camera: null, screen: null, screenDims: null };
  private lastState: PeerMediaState | null = null;
  private selfId: string | null = null;
  /** This device's own ids before a reconnect. The room may still list them like those of other people. */
  private earlierIds: readonly string[] = [];
  /** Participants who were disconnected and may come back: their names by the ids that they had. */
  private readonly expected = new Map<string, string>();
  private isClosed = false;

  private readonly hearing: { [T in MeshFrame['type']]: (frame: Extract<MeshFrame, { type: T }>) => void } = {
    peers: ({ self, peers }) => this.meet(self, peers),
    'peer-joined': ({ peer }) => {
      this.welcome(peer, true);
      this.repeatState();
    },
    'peer-left': ({ id }) => this.part(id),
    'peer-reconnecting': ({ id }) => this.miss(id),
    rejected: ({ reason }) => this.callbacks.onRejected(reason),
    offer: ({ from, sdp }) => this.callerOf(from).link.takeOffer(sdp as object as SessionDescription),
    answer: ({ from, sdp }) => this.peers.get(from)?.link.takeAnswer(sdp as object as SessionDescription),
    ice: ({ from, candidate }) => this.peers.get(from)?.link.takeCandidate(candidate),
    state: ({ from, videoOn, micOn, cameraOn, sharing }) =>
      this.callbacks.onPeerState(from, { videoOn, micOn, cameraOn: cameraOn ?? videoOn, sharing }),
    chat: (message) => this.callbacks.onChat?.(message),
    typing: ({ from, name, isTyping }) => this.callbacks.onPeerTyping?.(from, name, isTyping),
    reaction: ({ from, name, emoji }) => this.callbacks.onReaction?.(from, name, emoji),
    hand: ({ from, name, up }) => this.callbacks.onHand?.(from, name, up),
    'control-request': ({ from, name }) => this.callbacks.onControlRequest?.(from, name),
    'control-grant': ({ from, name }) => this.callbacks.onControlGrant?.(from, name),
    'control-revoke': ({ from, name }) => this.callbacks.onControlRevoke?.(from, name),
    'control-deny': ({ from, name, reason }) =>
      this.callbacks.onControlDeny?.(from, name, reason === 'not-allowed' ? reason : undefined),
  };

  constructor(
    line: RoomLine,
    getIceServers: () => readonly IceServer[],
    private readonly callbacks: MeshCallbacks,
    options: MeshOptions = {},
    hosts: PeerHosts = { clock: systemClock, connectPeer },
  ) {
    this.share = {
      callbacks,
      hosts,
      getIceServers,
      codecs: new VideoCodecPreference(),
      getOutbound: () => ({ ...options, ...this.local, peerCount: this.peers.size }),
      say: (type, fields) => line.send({ type, ...fields }),
    };
    line.onMessage = (frame) => this.hear(frame);
  }

  setMicTrack(mic: MediaTrack | null): Promise<void> {
    return this.sendNow({ mic }, 'mic');
  }

  setOutboundVideo(camera: MediaTrack | null): Promise<void> {
    return this.sendNow({ camera }, 'camera');
  }

  sendState(state: PeerMediaState): void {
    this.lastState = state;
    this.repeatState();
  }

  close(): void {
    this.isClosed = true;
    for (const id of [...this.peers.keys()]) this.drop(id);
  }

  /** People who join in the meantime are sent the new tracks from the start. */
  private async sendNow(change: Partial<Local>, ...slots: Slot[]): Promise<void> {
    this.local = { ...this.local, ...change };
    const steps = [...this.peers.values()].map(({ link, media }) =>
      link.run(async () => {
        for (const slot of slots) await media.send(slot);
      }),
    );
    await Promise.all(steps);
  }

  private repeatState(): void {
    if (this.lastState) this.share.say('state', this.lastState);
  }

  private hear(received: Frame): void {
    const frame = this.isClosed ? null : readMeshFrame(received);
    if (frame) (this.hearing[frame.type] as (frame: MeshFrame) => void)(frame);
  }

  /** This device has joined the room, or rejoined it with a new id. */
  private meet(selfId: string, members: readonly RoomMember[]): void {
    if (this.selfId !== null && this.selfId !== selfId) {
      this.earlierIds = [...this.earlierIds, this.selfId].slice(-EARLIER_IDS_KEPT);
    }
    this.selfId = selfId;
    this.callbacks.onSelfId?.(selfId);

    const listed = new Set(members.map(({ id }) => id));
    const missing = [...this.peers.values()].filter(({ id }) => !listed.has(id));
    for (const id of [...this.peers.keys()]) this.drop(id);
    for (const { id, name } of missing) this.expect(id, name, 'absent');
    for (const member of members) {
      if (member.id === selfId || this.earlierIds.includes(member.id)) continue;
      this.welcome(member, false);
      this.callbacks.onPeerConnectionState(member.id, 'new');
    }
    this.repeatState();
  }

  private welcome({ id, name, ...member }: RoomMember, isNew: boolean): void {
    const known = this.peers.get(id);
    const isPolite = this.isPoliteTo(id, member.protocol, !isNew);
    if (known) known.introduce(name, member.protocol);
    else this.connect(id, { name, isPolite, protocol: member.protocol });
    this.expected.delete(id);
    this.callbacks.onPeerJoined(id, { name, isNew, ...member });
  }

  /** Decides which side of a connection is polite, see `LinkOptions`. Both ends must come to opposite answers. */
  private isPoliteTo(id: string, protocol = 0, wasThereFirst = true): boolean {
    if (this.selfId === null || protocol < POLITE_IDPAIR_MIN_PROTOCOL) return wasThereFirst;
    return this.selfId < id;
  }

  private connect(id: string, introduction: Introduction): MeshPeer {
    const peer = new MeshPeer(id, introduction, this.share);
    this.peers.set(id, peer);
    this.shareLine();
    return peer;
  }

  /** An offer may arrive before the room has said who makes it. */
  private callerOf(id: string): MeshPeer {
    const isPolite = this.isPoliteTo(id);
    return this.peers.get(id) ?? this.connect(id, { name: UNNAMED, isPolite });
  }

  private part(id: string): void {
    const name = this.peers.get(id)?.name ?? this.expected.get(id);
    if (name === undefined) return;
    this.drop(id);
    this.expected.delete(id);
    this.shareLine();
    this.callbacks.onPeerLeft(id, name);
  }

  private miss(id: string): void {
    const peer = this.peers.get(id);
    // The room also reports this device's own earlier connection.
    if (!peer) return;
    this.drop(id);
    this.shareLine();
    this.expect(id, peer.name, 'restart');
  }

  private expect(id: string, name: string, reason: 'absent' | 'restart'): void {
    this.expected.set(id, name);
    this.callbacks.onPeerReconnecting(id, reason, name);
  }

  private drop(id: string): void {
    const peer = this.peers.get(id);
    this.peers.delete(id);
    peer?.close();
  }

  /** Adapts the limits of what is sent to the number of participants, who share the bandwidth. */
  private shareLine(): void {
    for (const { link, media } of this.peers.values()) {
      void link.run(async () => {
        for (const slot of ['mic', 'camera', 'screen'] as const) await media.limit(slot);
      });
    }
  }

  // The phone doesn't use the methods from here on.

  /** The microphone, and a camera if there is one, for connections that are made from now on. */
  setLocalStream(stream: MediaTracks | null): void {
    const [mic = null] = stream?.getAudioTracks() ?? [];
    const [camera = null] = stream?.getVideoTracks() ?? [];
    this.local = { ...this.local, mic, camera };
  }

  /** Sends the camera again, too: beside a screen it gets less bandwidth, and older clients get only one of them. */
  setScreenVideo(screen: MediaTrack | null, { h = 1080, fps = 30 }: Partial<ScreenDims> = {}): Promise<void> {
    return this.sendNow({ screen, screenDims: screen && { h, fps } }, 'screen', 'camera');
  }

  setScreenAudio(screenAudio: MediaTrack | null): Promise<void> {
    return this.sendNow({ screenAudio }, 'screenAudio');
  }

  sendChat(text: string): void {
    this.share.say('chat', { text });
  }

  sendTyping(isTyping: boolean): void {
    this.share.say('typing', { isTyping });
  }

  sendReaction(emoji: string): void {
    this.share.say('reaction', { emoji });
  }

  sendHand(up: boolean): void {
    this.share.say('hand', { up });
  }

  sendControlRequest(to: string): void {
    this.share.say('control-request', { to });
  }

  sendControlGrant(to: string): void {
    this.share.say('control-grant', { to });
  }

  sendControlDeny(to: string): void {
    this.share.say('control-deny', { to });
  }

  sendControlRevoke(to: string): void {
    this.share.say('control-revoke', { to });
  }

  /** Returns false when the message was dropped. */
  sendControlInput(peerId: string, message: unknown): boolean {
    return this.peers.get(peerId)?.control.send(message) ?? false;
  }

  isControlChannelOpen(peerId: string): boolean {
    return this.peers.get(peerId)?.control.isOpen ?? false;
  }

  async collectStats(): Promise<ReadonlyMap<string, StatsSample>> {
    const samples = [...this.peers].map(async ([id, peer]) => [id, await peer.sample()] as const);
    return new Map(await Promise.all(samples));
  }
}
