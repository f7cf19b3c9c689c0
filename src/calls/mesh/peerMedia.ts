import { type MediaTrack, type MediaTracks, mediaStreams } from '../../platform/capture/mediaStreams';
import type { PeerConnection, Transceiver } from '../../platform/network/webrtc';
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

/**
 * The most that sound may take, in bits a second. The session descriptions allow each line as much as shared sound
 * needs, and browsers use all of that for a voice too, however slow the network is.
 */
const SOUND_MAX_BPS = { mic: 40_000, screenAudio: SCREEN_AUDIO_MAX_BPS };

/** What this device sends to everybody in the room. */
export interface Outbound extends Readonly<Record<Slot, MediaTrack | null>> {
  /** Null while no screen is shared. */
  readonly screenDims: ScreenDims | null;
  /** The number of participants who share this device's bandwidth. */
  readonly peerCount: number;
  readonly cameraCeilingBps?: number | undefined;
}

interface PeerMediaOptions {
  readonly isPolite: boolean;
  /** The protocol version that their client has announced, once it is known. */
  readonly getProtocol: () => number | undefined;
  readonly getOutbound: () => Outbound;
  /** Called when one of the two streams has other tracks than before. */
  readonly onStream: (stream: MediaTracks) => void;
}

const isLive = (track: MediaTrack | null) => track?.readyState === 'live';

/** Allows sending on a line; the browser then asks for a new negotiation. */
function allowSend(line: Transceiver): void {
  if (line.direction !== 'sendrecv' && line.direction !== 'sendonly') line.direction = 'sendrecv';
}

/** The media sent to one participant and received from them: puts each track on its line and into its stream. */
export class PeerMedia {
  /** The participant's voice and camera, and the sound of their shared screen. */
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

  /** Puts this device's current track for the slot on the slot's line. */
  async send(slot: Slot): Promise<void> {
    const line = this.lines.get(slot);
    const track = this.trackFor(slot);
    if (line) {
      // Limited before the first picture, as a later change would make the browser start the video again.
      await this.limit(slot, track);
      await this.connection.whileOpen(line.sender.replaceTrack(track));
    } else {
      // The polite side waits for the lines of the first offer.
      if (!track || (this.options.isPolite && !this.connection.remoteDescription)) return;
      this.lines.set(slot, this.connection.addTransceiver(track, { direction: 'sendrecv' }));
      await this.limit(slot);
    }
  }

  /** Keeps the slot within its share of the bandwidth. */
  async limit(slot: Slot, track = this.lines.get(slot)?.sender.track): Promise<void> {
    const sender = this.lines.get(slot)?.sender;
    if (!sender || !track) return;
    const outbound = this.options.getOutbound();
    const isScreen = track === outbound.screen;
    await this.connection.whileOpen(
      slot === 'mic' || slot === 'screenAudio'
        ? setSenderMaxBitrate(sender, SOUND_MAX_BPS[slot])
        : applyVideoEncoding(sender, computeVideoEncoding({ ...outbound, isScreen })),
    );
  }

  /** Binds the lines of the other end's offer to slots, so that the answer allows sending on them. */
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

  /** Sends the tracks that aren't on their lines yet. */
  async sendWaiting(): Promise<void> {
    const waiting = SLOTS.filter(
      (slot) => this.trackFor(slot) !== (this.lines.get(slot)?.sender.track ?? null),
    );
    await Promise.all(waiting.map((slot) => this.send(slot)));
  }

  /** True when the other end hasn't agreed to receive a track that is ready; it will be offered again. */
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

  /** Statistics of the camera's line only, so that a shared screen doesn't distort them; empty when there are none. */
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

  /** An older client has a single line for video, on which a screen comes before a camera. */
  private trackFor(slot: Slot): MediaTrack | null {
    const outbound = this.options.getOutbound();
    if (this.isTwoVideo || slot === 'mic' || slot === 'screenAudio') return outbound[slot];
    return slot === 'camera' ? (outbound.screen ?? outbound.camera) : null;
  }

  /** Adds the lines in the order in which the other end binds them. */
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

  /** On a line without a slot, the second video counts as the screen. */
  private isScreen(track: MediaTrack): boolean {
    if (track.kind !== 'video') return false;
    const slot = this.slotOf(track);
    if (slot) return slot === 'screen';
    return this.stream.getVideoTracks().some((other) => other !== track && isLive(other));
  }
}
