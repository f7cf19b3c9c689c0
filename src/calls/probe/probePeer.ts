import { type MediaTrack, type MediaTracks, mediaStreams } from '../../platform/capture/mediaStreams';
import {
  connectPeer,
  type IceCandidate,
  type SessionDescription,
  type TrackSender,
  type Transceiver,
} from '../../platform/network/webrtc';
import { createOpQueue, type OpQueue } from '../../vocabulary/opQueue';
import { midsInOrder } from '../mesh/sdp';

export interface ProbePeerOptions {
  /** The media lines that exist before the first offer. */
  readonly layout?: 'full' | 'oneVideo' | 'bare';
  /** Binds the lines of remote offers to slots. A polite end then leaves the first offer to the other one. */
  readonly bind?: boolean;
  /** False: only the lines of the first offer are bound. */
  readonly peerIsV5?: boolean;
  readonly camAtJoin?: MediaTrack;
  readonly screenAtJoin?: MediaTrack;
}

type ProbeMessage =
  | { readonly type: 'offer' | 'answer'; readonly sdp: SessionDescription }
  | { readonly type: 'ice'; readonly candidate: IceCandidate };

const SLOTS = ['micSender', 'camSender', 'screenSender'] as const;
type ProbeSlot = (typeof SLOTS)[number];
const LANDING = { micSender: 'mic-slot', camSender: 'cam-slot', screenSender: 'screen-slot' } as const;
const TAG = { micSender: 'MIC', camSender: 'CAM', screenSender: 'SCR' } as const;

interface Landing {
  readonly kind: string;
  readonly mid: string | null;
  readonly slot: (typeof LANDING)[ProbeSlot] | 'UNTRACKED';
  readonly seq: number;
}

/**
 * One end of a local call that records how the browser binds media lines to senders. It follows the rules of the mesh,
 * but can also run without their binding of lines to slots.
 */
export class ProbePeer {
  readonly pc = connectPeer([]);
  readonly outbox: ProbeMessage[] = [];
  offersSent = 0;
  readonly binds: string[] = [];
  readonly reroutes: string[] = [];
  readonly attaches: string[] = [];
  private readonly landings: Landing[] = [];

  private readonly senders: Record<ProbeSlot, TrackSender | null> = {
    micSender: null,
    camSender: null,
    screenSender: null,
  };
  private pendingScreen: MediaTrack | null = null;
  private readonly primary = mediaStreams.create();
  private readonly screen = mediaStreams.create();
  private readonly queue: OpQueue;
  private readonly early: IceCandidate[] = [];
  private ignoreOffer = false;
  private seenRemoteOffer = false;

  constructor(
    private readonly name: string,
    private readonly polite: boolean,
    audio: MediaTrack,
    private readonly options: ProbePeerOptions,
    private readonly log: (line: string) => void,
  ) {
    const { pc } = this;
    this.queue = createOpQueue((error) => this.say(`op failed: ${error}`));
    pc.onNegotiationNeeded = () => void this.run(() => this.sendOffer());
    pc.onIceCandidate = (candidate) => this.outbox.push({ type: 'ice', candidate });
    pc.onTrack = ({ track, transceiver }) => this.land(track, transceiver);

    const { layout = 'full', camAtJoin, screenAtJoin } = options;
    const receiveOnly = () => pc.addTransceiver('video', { direction: 'recvonly' }).sender;
    this.senders.micSender = pc.addTrack(audio);
    if (camAtJoin) this.senders.camSender = pc.addTrack(camAtJoin);
    else if (layout !== 'bare') this.senders.camSender = receiveOnly();
    if (screenAtJoin) {
      if (layout !== 'bare' || camAtJoin) this.senders.screenSender = pc.addTrack(screenAtJoin);
      else this.pendingScreen = screenAtJoin;
    } else if (layout === 'full') this.senders.screenSender = receiveOnly();
  }

  run(operation: () => void | Promise<void>): Promise<void> {
    return this.queue.run(operation);
  }

  idle(): Promise<void> {
    return this.queue.idle();
  }

  handle(message: ProbeMessage): void {
    void this.run(() => {
      if (message.type === 'ice') {
        if (this.pc.remoteDescription) return this.addCandidate(message.candidate, '');
        this.early.push(message.candidate);
      } else if (message.type === 'offer') return this.takeOffer(message.sdp);
      else return this.takeAnswer(message.sdp);
    });
  }

  /** Does nothing on a slot without a line. */
  send(slot: ProbeSlot, track: MediaTrack): Promise<void> {
    return this.run(async () => {
      const sender = this.senders[slot];
      if (!sender) return;
      this.allowSend(sender);
      await sender.replaceTrack(track);
    });
  }

  /** Sends the screen on a new line, which the other end hasn't seen yet. */
  addScreen(track: MediaTrack): Promise<void> {
    return this.run(() => {
      this.senders.screenSender = this.pc.addTransceiver(track, { direction: 'sendrecv' }).sender;
    });
  }

  get videoLandings(): Landing[] {
    return this.landings.filter(({ kind }) => kind === 'video');
  }

  routing() {
    const holds = (stream: MediaTracks, slot: ProbeSlot) =>
      stream.getTracks().some((track) => this.slotOf(track) === slot);
    return {
      camOnPrimary: holds(this.primary, 'camSender'),
      screenOnScreen: holds(this.screen, 'screenSender'),
      screenLeakedToPrimary: holds(this.primary, 'screenSender'),
      camLeakedToScreen: holds(this.screen, 'camSender'),
      primaryVideos: this.primary.getVideoTracks().length,
      screenVideos: this.screen.getVideoTracks().length,
    };
  }

  snap() {
    return this.pc.getTransceivers().map(({ mid, sender, direction, currentDirection }) => {
      const slot = SLOTS.find((one) => this.senders[one] === sender);
      return { mid, tag: slot ? TAG[slot] : 'other', dir: direction, cur: currentDirection };
    });
  }

  mlines() {
    const sdp = this.pc.localDescription?.sdp ?? '';
    return { audio: midsInOrder(sdp, 'audio').length, video: midsInOrder(sdp, 'video').length };
  }

  async videoFramesByMid(): Promise<Record<string, number>> {
    const reports = [...(await this.pc.getStats()).values()];
    return Object.fromEntries(
      reports
        .filter(({ type, kind, mediaType }) => type === 'inbound-rtp' && (kind ?? mediaType) === 'video')
        .map(({ mid, framesReceived, framesDecoded }) => [
          mid ?? '?',
          Number(framesReceived ?? framesDecoded ?? 0),
        ]),
    );
  }

  private say(line: string): void {
    this.log(`${this.name} ${line}`);
  }

  private async sendOffer(): Promise<void> {
    if (this.options.bind && this.polite && !this.pc.remoteDescription) {
      this.say('SUPPRESSED initial polite offer');
      return;
    }
    try {
      await this.pc.setLocalDescription();
      const sdp = this.pc.localDescription;
      if (!sdp) return;
      this.offersSent++;
      this.outbox.push({ type: 'offer', sdp });
    } catch (error) {
      this.say(`negotiation failed: ${error}`);
    }
  }

  private async takeOffer(sdp: SessionDescription): Promise<void> {
    const collides = this.pc.signalingState !== 'stable';
    this.ignoreOffer = collides && !this.polite;
    if (this.ignoreOffer) {
      this.say('IGNORED colliding offer (impolite)');
      return;
    }
    await this.pc.setRemoteDescription(sdp);
    if (collides) this.say('implicit ROLLBACK applied');
    await this.addEarly();
    if (this.options.bind) await this.bindSlots(sdp.sdp ?? '', collides ? 'post-rollback' : 'answer');
    await this.pc.setLocalDescription();
    this.outbox.push({ type: 'answer', sdp: this.pc.localDescription! });
  }

  private async takeAnswer(sdp: SessionDescription): Promise<void> {
    try {
      await this.pc.setRemoteDescription(sdp);
      await this.addEarly();
    } catch (error) {
      this.say(`sRD(answer) failed: ${error}`);
    }
  }

  private async addEarly(): Promise<void> {
    for (const candidate of this.early.splice(0)) await this.addCandidate(candidate, '(flushed)');
  }

  private async addCandidate(candidate: IceCandidate, when: string): Promise<void> {
    try {
      await this.pc.addIceCandidate(candidate);
    } catch (error) {
      if (!this.ignoreOffer) this.say(`addIceCandidate${when} failed: ${error}`);
    }
  }

  private async bindSlots(sdp: string, reason: string): Promise<void> {
    const isFirst = !this.seenRemoteOffer;
    this.seenRemoteOffer = true;
    if (isFirst || (this.options.peerIsV5 ?? true)) {
      const [audio, video] = [midsInOrder(sdp, 'audio'), midsInOrder(sdp, 'video')];
      if (audio.length > 2 || video.length > 2) {
        this.say('bind SKIP: unexpected layout');
        return;
      }
      const mids = { micSender: audio[0], camSender: video[0], screenSender: video[1] };
      const bound = SLOTS.filter((slot) => this.bind(slot, mids[slot], reason));
      if (bound.length > 0) this.reroute();
    }
    const { screenSender } = this.senders;
    if (!this.pendingScreen || !screenSender || screenSender.track) return;
    this.allowSend(screenSender);
    await screenSender.replaceTrack(this.pendingScreen);
    this.pendingScreen = null;
    this.attaches.push('screen');
    this.say('ATTACH deferred screen track -> bound screen slot');
  }

  private bind(slot: ProbeSlot, mid: string | undefined, reason: string): boolean {
    const line = this.pc.getTransceivers().find((one) => mid !== undefined && one.mid === mid);
    if (this.senders[slot] || !line) return false;
    if (SLOTS.some((one) => this.senders[one] === line.sender)) {
      this.say(`bind ${slot} SKIPPED: mid ${mid} tracked by another slot (mis-association?)`);
      return false;
    }
    this.senders[slot] = line.sender;
    this.binds.push(`${slot}->${mid} (${reason})`);
    this.say(`BIND ${slot} -> mid ${mid} (${reason})`);
    return true;
  }

  private lineOf(sender: TrackSender | null): Transceiver | undefined {
    return this.pc.getTransceivers().find((line) => line.sender === sender);
  }

  private allowSend(sender: TrackSender): void {
    const line = this.lineOf(sender);
    if (line && line.direction !== 'sendrecv' && line.direction !== 'sendonly') line.direction = 'sendrecv';
  }

  /** The slot on whose line a received track came. */
  private slotOf(track: MediaTrack): ProbeSlot | undefined {
    return SLOTS.find((slot) => this.lineOf(this.senders[slot])?.receiver.track === track);
  }

  private land(track: MediaTrack, { mid }: Transceiver): void {
    const held = this.slotOf(track);
    const slot = held ? LANDING[held] : 'UNTRACKED';
    this.landings.push({ kind: track.kind, mid, slot, seq: this.landings.length });
    this.say(`ontrack ${track.kind} mid=${mid} -> ${slot}`);
    if (track.kind !== 'video') return;
    const hasCamera = this.primary.getVideoTracks().some((one) => one !== track && one.readyState === 'live');
    (held === 'screenSender' || hasCamera ? this.screen : this.primary).addTrack(track);
  }

  private reroute(): void {
    const move = (from: MediaTracks, to: MediaTracks, isDue: (track: MediaTrack) => boolean, way: string) => {
      for (const track of from.getVideoTracks().filter(isDue)) {
        from.removeTrack(track);
        to.addTrack(track);
        this.reroutes.push(way);
        this.say(`REROUTE video ${way}`);
      }
    };
    const isScreen = (track: MediaTrack) => this.slotOf(track) === 'screenSender';
    move(this.primary, this.screen, isScreen, 'primary->screen');
    move(this.screen, this.primary, (track) => !isScreen(track), 'screen->primary');
  }
}
