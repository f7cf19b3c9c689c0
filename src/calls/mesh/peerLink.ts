import type { Cancel, Clock } from '../../platform/clock';
import { log } from '../../platform/log';
import type {
  IceCandidate,
  IceServer,
  PeerConnection,
  PeerConnector,
  SessionDescription,
} from '../../platform/network/webrtc';
import { createOpQueue } from '../../vocabulary/opQueue';
import type { VideoCodecPreference } from './codecPreference';
import { enableOpusStereo, withoutSources } from './sdp';
import type { ConnectionState } from './types';

/**
 * How long a connection may stay in each state before the negotiation is repeated. Over a relay on a slow line,
 * connecting may take 15 s, and repeating it sooner would make that twice as long.
 */
const CONNECT_WATCH_MS: Partial<Record<ConnectionState, number>> = { new: 5000, connecting: 20_000 };
const MAX_CONNECT_ATTEMPTS = 3;
const DISCONNECT_GRACE_MS = 6000;
const MAX_REPAIRS = 3;
const REPAIR_WINDOW_MS = 15_000;

export interface PeerHosts {
  readonly clock: Clock;
  readonly connectPeer: PeerConnector;
}

interface LinkOptions {
  readonly peerId: string;
  /**
   * Of two participants one is polite: it leaves the first offer to the other, and when both offer at once it
   * takes back its own.
   */
  readonly isPolite: boolean;
  readonly getIceServers: () => readonly IceServer[];
  readonly codecs: VideoCodecPreference;
  /** Sends a message to the other end, through the room. */
  readonly say: (type: 'offer' | 'answer' | 'ice', content: object) => void;
}

/**
 * The connection to one other participant: it negotiates what is sent, and repairs itself when it breaks. Everything
 * that touches it goes through `run`, one step after another.
 */
export class PeerLink {
  readonly connection: PeerConnection;
  onStateChange: (state: ConnectionState) => void = () => {};
  /** Called when the other end's offer has been applied and is about to be answered. */
  onOfferTaken: (isFirst: boolean) => void = () => {};
  /** Called after each negotiation; returns true when something that should be sent isn't. */
  findUnsent: () => boolean = () => false;

  private isClosed = false;
  private readonly queue = createOpQueue((error) => {
    if (!this.isClosed) this.warn('signaling op failed', error);
  });
  private hasTakenOffer = false;
  /** Both ends made an offer at once and ours counts: theirs is ignored together with its candidates. */
  private ignoresOffer = false;
  /** Candidates that came before the description they belong to. */
  private early: IceCandidate[] = [];

  private stopConnectWatch: Cancel | null = null;
  private connectAttempts = 0;
  private stopGrace: Cancel | null = null;
  private repairs = 0;
  private repairedAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly options: LinkOptions,
    private readonly hosts: PeerHosts,
  ) {
    const connection = hosts.connectPeer(options.getIceServers());
    this.connection = connection;
    connection.onIceCandidate = (candidate) => options.say('ice', { candidate });
    connection.onNegotiationNeeded = () => void this.run(() => this.offer());
    connection.onSignalingStateChange = () => {
      if (connection.signalingState === 'stable') void this.run(() => this.repair());
    };
    connection.onConnectionStateChange = () => this.follow(connection.connectionState);
    this.watchConnect();
  }

  /** Runs a step after those before it; resolves when the step is over, or the connection closed. */
  async run(step: () => void | Promise<void>): Promise<void> {
    await this.queue.run(() => (this.isClosed ? undefined : step()));
  }

  /** Makes the first offer without waiting for the browser's event, which comes only after the page's other work. */
  begin(): void {
    void this.run(() => this.offer());
  }

  takeOffer(sdp: SessionDescription): void {
    void this.run(async () => {
      const collides = this.connection.signalingState === 'have-local-offer';
      this.ignoresOffer = collides && !this.options.isPolite;
      if (this.ignoresOffer) return;
      if (collides) {
        // When Chromium rolls back its own offer, the videos that it was receiving go black. They come back only from
        // sources that it doesn't know, so the first description is given without them.
        await this.connection.setRemoteDescription({ type: 'offer', sdp: withoutSources(sdp.sdp ?? '') });
      }
      await this.takeDescription(sdp);
      const isFirst = !this.hasTakenOffer;
      this.hasTakenOffer = true;
      this.onOfferTaken(isFirst);
      await this.describe();
    });
  }

  takeAnswer(sdp: SessionDescription): void {
    void this.run(() => this.takeDescription(sdp));
  }

  takeCandidate(candidate: IceCandidate): void {
    void this.run(async () => {
      if (this.connection.remoteDescription) await this.addCandidate(candidate);
      else this.early.push(candidate);
    });
  }

  close(): void {
    this.isClosed = true;
    this.stopConnectWatch?.();
    this.stopGrace?.();
    this.connection.close();
  }

  private warn(message: string, ...details: unknown[]): void {
    log.warn(`[mesh] peer ${this.options.peerId} ${message}`, ...details);
  }

  private async offer(): Promise<void> {
    const { connection } = this;
    if (this.options.isPolite && !connection.remoteDescription) return;
    // The browser asks again once the running exchange has ended.
    if (connection.signalingState !== 'stable') return;
    await this.describe();
  }

  /** Makes the offer or the answer that is due, and tells the other end. */
  private async describe(): Promise<void> {
    const { connection } = this;
    this.options.codecs.applyTo(connection);
    const { type, sdp } =
      connection.signalingState === 'have-remote-offer'
        ? await connection.createAnswer()
        : await connection.createOffer();
    const description = { type, sdp: enableOpusStereo(sdp ?? '') };
    // Sent before it is applied here, which takes a while: the other end can begin. The candidates come later anyway.
    this.sayDescription(description);
    await connection.setLocalDescription(description);
  }

  private sayDescription(description = this.connection.localDescription): void {
    if (!description) return;
    const { type, sdp } = description;
    this.options.say(type === 'answer' ? 'answer' : 'offer', { sdp: { type, sdp } });
  }

  private async takeDescription(sdp: SessionDescription): Promise<void> {
    await this.connection.setRemoteDescription(sdp);
    for (const candidate of this.early.splice(0)) await this.addCandidate(candidate);
  }

  private async addCandidate(candidate: IceCandidate): Promise<void> {
    try {
      await this.connection.addIceCandidate(candidate);
    } catch (error) {
      if (!this.ignoresOffer && !this.isClosed) this.warn('addIceCandidate failed', error);
    }
  }

  /** Makes a new offer, a few times, for media that are ready to be sent but were agreed on as receive-only. */
  private async repair(): Promise<void> {
    if (this.connection.signalingState !== 'stable') return;
    if (!this.findUnsent()) {
      this.repairs = 0;
      return;
    }
    const now = this.hosts.clock.monotonic();
    if (now - this.repairedAt > REPAIR_WINDOW_MS) this.repairs = 0;
    if (this.repairs >= MAX_REPAIRS) return;
    this.repairs++;
    this.repairedAt = now;
    this.warn(`send-direction wedge; reconcile offer #${this.repairs}`);
    await this.offer();
  }

  private follow(state: ConnectionState): void {
    log.info(`[mesh] peer ${this.options.peerId} connectionState=${state}`);
    this.onStateChange(state);
    if (this.isClosed) return;
    if (state !== 'disconnected') {
      this.stopGrace?.();
      this.stopGrace = null;
    }
    this.watchConnect();
    if (state === 'connected') {
      this.connectAttempts = 0;
      this.repairs = 0;
    } else if (state === 'failed') this.restartIce();
    else if (state === 'disconnected') {
      // Short gaps close by themselves.
      this.stopGrace ??= this.hosts.clock.setTimer(DISCONNECT_GRACE_MS, () => {
        this.stopGrace = null;
        if (this.connection.connectionState === 'disconnected') this.restartIce();
      });
    }
  }

  /** The browser asks for a new offer afterwards. */
  private restartIce(): void {
    try {
      // The credentials for relay servers expire, so they may be others by now.
      this.connection.setIceServers(this.options.getIceServers());
    } catch (error) {
      this.warn('setConfiguration before restartIce failed (ignored)', error);
    }
    this.connection.restartIce();
  }

  private watchConnect(): void {
    this.stopConnectWatch?.();
    const state = this.connection.connectionState;
    const patience = CONNECT_WATCH_MS[state];
    if (this.options.isPolite || patience === undefined) return;
    this.stopConnectWatch = this.hosts.clock.setTimer(patience, () => {
      if (this.connectAttempts >= MAX_CONNECT_ATTEMPTS) return;
      void this.run(() => this.recover(state));
      this.watchConnect();
    });
  }

  /**
   * Repeats the negotiation, as an offer or an answer may have been lost on its way through the room. When both people
   * rejoin at the same moment, the answer may also have been meant for the connection that was here before this one.
   */
  private async recover(stuckIn: ConnectionState): Promise<void> {
    if (this.connection.connectionState !== stuckIn) return;
    this.connectAttempts++;
    this.warn(`stuck in '${stuckIn}'; recovery attempt ${this.connectAttempts}`);
    if (this.connection.signalingState === 'stable') {
      this.restartIce();
      await this.describe();
    } else this.sayDescription();
  }
}
