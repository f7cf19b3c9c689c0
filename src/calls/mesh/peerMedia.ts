import { type MediaTrack, type MediaTracks, mediaStreams } from '../../platform/mediaStreams';
import type { PeerConnection, Transceiver } from '../../platform/webrtc';
import { supportsTwoVideo } from './protocol';
import { midsInOrder, SCREEN_AUDIO_MAX_BPS } from './sdp';
import { planSlotBinds, SLOTS, type Slot } from './slots';
import { parseInboundVideoStats, parseOutboundVideoStats, type StatsSample } from './stats';
import {
  applyVideoEncoding,
  computeVideoEncoding,
  type ScreenDims,
  setSenderMaxBitrate,
} from './videoCeilings';

/** What this device sends to everybody in the room. */
export interface Outbound extends Readonly<Record<Slot, MediaTrack | null>> {
  /** Null while no screen is shared. */
  readonly screenDims: ScreenDims | null;
  /** How many share the line. */
  readonly peerCount: number;
  readonly cameraCeilingBps?: number | undefined;
}

export interface PeerMediaOptions {
  readonly isPolite: boolean;
  /** What their client announced, once that is known. */
  readonly getProtocol: () => number | undefined;
  readonly getOutbound: () => Outbound;
  /** One of the two streams has other tracks than before. */
  readonly onStream: (stream: MediaTracks) => void;
}

const isLive = (track: MediaTrack | null) => track?.readyState === 'live';

/** The browser then asks for a new agreement. */
function allowSend(line: Transceiver): void {
  if (line.direction !== 'sendrecv' && line.direction !== 'sendonly') line.direction = 'sendrecv';
}

/** What goes to one participant and comes from them, each track on the line and the stream where it belongs. */
export class PeerMedia {
  /** Their voice and camera, and the sound of what they share. */
  readonly stream = mediaStreams.create();
  readonly screenStream = mediaStreams.create();

  private readonly lines = new Map<Slot, Transceiver>();

  constructor(
    private readonly connection: PeerConnection,
    private readonly options: PeerMediaOptions,
  ) {
    connection.onTrack = ({ track }) => this.place([track]);
    if (!options.isPolite) this.layOutLines();
  }

  /** Puts on the slot's line what this device has for it now. */
  async send(slot: Slot): Promise<void> {
    const line = this.lines.get(slot);
    const track = this.trackFor(slot);
    if (line) {
      // Before the first picture: a change of what it may take would make the browser begin it anew.
      await this.limit(slot, track);
      await this.connection.whileOpen(line.sender.replaceTrack(track));
    } else {
      // The polite side waits for the lines of the first offer.
      if (!track || (this.options.isPolite && !this.connection.remoteDescription)) return;
      this.lines.set(slot, this.connection.addTransceiver(track, { direction: 'sendrecv' }));
      await this.limit(slot);
    }
  }

  /** Keeps what the slot sends within its share of the line. */
  async limit(slot: Slot, track = this.lines.get(slot)?.sender.track): Promise<void> {
    const sender = this.lines.get(slot)?.sender;
    if (!sender || !track || slot === 'mic') return;
    const outbound = this.options.getOutbound();
    const isScreen = track === outbound.screen;
    await this.connection.whileOpen(
      slot === 'screenAudio'
        ? setSenderMaxBitrate(sender, SCREEN_AUDIO_MAX_BPS)
        : applyVideoEncoding(sender, computeVideoEncoding({ ...outbound, isScreen })),
    );
  }

  /** Takes the lines of the other end's offer into use, so that the answer allows to send on them. */
  bind(isFirstOffer: boolean): void {
    const sdp = this.connection.remoteDescription?.sdp;
    if (!sdp) return;
    const plan = planSlotBinds({
      audioMids: midsInOrder(sdp, 'audio'),
      videoMids: midsInOrder(sdp, 'video'),
      isBound: (slot) => this.lines.has(slot),
      isFirstOffer,
      peerProtocol: this.options.getProtocol(),
    });
    const taken = new Set(this.lines.values());
    for (const line of this.connection.getTransceivers()) {
      const slot = plan.find(({ mid }) => mid === line.mid)?.slot;
      if (!slot || taken.has(line)) continue;
      this.lines.set(slot, line);
      allowSend(line);
    }
    if (plan.length > 0) this.place([...this.stream.getVideoTracks(), ...this.screenStream.getVideoTracks()]);
  }

  /** Puts on the lines what they don't carry yet. */
  async sendWaiting(): Promise<void> {
    const waiting = SLOTS.filter(
      (slot) => this.trackFor(slot) !== (this.lines.get(slot)?.sender.track ?? null),
    );
    await Promise.all(waiting.map((slot) => this.send(slot)));
  }

  /** True when the other end hasn't agreed to get something that is ready to be sent; it is asked to, again. */
  findUnsent(): boolean {
    const unsent = [...this.lines.values()].filter(
      ({ sender, currentDirection }) =>
        isLive(sender.track) && (currentDirection === 'recvonly' || currentDirection === 'inactive'),
    );
    unsent.forEach(allowSend);
    return unsent.length > 0;
  }

  /** Announces the streams again. */
  tellStreams(): void {
    for (const stream of [this.stream, this.screenStream]) {
      if (stream.getTracks().length > 0) this.options.onStream(stream);
    }
  }

  /** Of the camera's line alone, which a shared screen doesn't blur; empty when it can't be told. */
  async cameraStats(): Promise<Partial<StatsSample>> {
    const line = this.lines.get('camera');
    if (!line) return {};
    try {
      const reports = Promise.all([line.sender.getStats(), line.receiver.getStats()]);
      const [sent, received] = await this.connection.whileOpen(reports);
      return { ...parseOutboundVideoStats(sent), ...parseInboundVideoStats(received) };
    } catch {
      return {};
    }
  }

  slotOf(track: MediaTrack): Slot | undefined {
    return SLOTS.find((slot) => this.lines.get(slot)?.receiver.track === track);
  }

  private get isTwoVideo(): boolean {
    return supportsTwoVideo(this.options.getProtocol());
  }

  /** An older client has one line for pictures, where a screen goes before a camera. */
  private trackFor(slot: Slot): MediaTrack | null {
    const outbound = this.options.getOutbound();
    if (this.isTwoVideo || slot === 'mic' || slot === 'screenAudio') return outbound[slot];
    return slot === 'camera' ? (outbound.screen ?? outbound.camera) : null;
  }

  /** In the order in which the other end takes them into use. */
  private layOutLines(): void {
    for (const slot of SLOTS) {
      const track = this.trackFor(slot);
      const isNeeded = slot === 'screen' ? this.isTwoVideo : slot !== 'screenAudio';
      if (!track && !isNeeded) continue;
      const kind = slot === 'mic' ? 'audio' : 'video';
      this.lines.set(slot, this.connection.addTransceiver(track ?? kind, { direction: 'sendrecv' }));
    }
  }

  private place(tracks: readonly MediaTrack[]): void {
    const changed = new Set<MediaTracks>();
    for (const track of tracks) {
      const [to, from] = this.isScreen(track)
        ? [this.screenStream, this.stream]
        : [this.stream, this.screenStream];
      if (from.getTracks().includes(track)) {
        from.removeTrack(track);
        changed.add(from);
      }
      if (!to.getTracks().includes(track)) {
        to.addTrack(track);
        changed.add(to);
      }
    }
    changed.forEach(this.options.onStream);
  }

  /** On a line that has no slot, the second picture is taken for the screen. */
  private isScreen(track: MediaTrack): boolean {
    if (track.kind !== 'video') return false;
    const slot = this.slotOf(track);
    if (slot) return slot === 'screen';
    return this.stream.getVideoTracks().some((other) => other !== track && isLive(other));
  }
}
