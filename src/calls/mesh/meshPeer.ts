import type { IceServer } from '../../platform/network/webrtc';
import type { VideoCodecPreference } from './codecPreference';
import { ControlChannel } from './controlChannel';
import { type PeerHosts, PeerLink } from './peerLink';
import { type Outbound, PeerMedia } from './peerMedia';
import { emptyStatsSample, parseStatsReport, type StatsSample } from './stats';
import type { MeshCallbacks } from './types';

/** What all connections of one mesh share. */
export interface MeshShare {
  readonly callbacks: MeshCallbacks;
  readonly codecs: VideoCodecPreference;
  readonly hosts: PeerHosts;
  readonly getIceServers: () => readonly IceServer[];
  readonly getOutbound: () => Outbound;
  readonly say: (type: string, fields: object) => void;
}

export interface Introduction {
  readonly name: string;
  readonly isPolite: boolean;
  readonly protocol?: number | undefined;
}

/** One other participant, and all that runs between the two devices. */
export class MeshPeer {
  name: string;
  readonly link: PeerLink;
  readonly media: PeerMedia;
  readonly control: ControlChannel;
  private protocol: number | undefined;

  constructor(
    readonly id: string,
    { name, isPolite, protocol }: Introduction,
    private readonly share: MeshShare,
  ) {
    const { callbacks, say, ...others } = share;
    this.name = name;
    this.protocol = protocol;
    this.link = new PeerLink(
      { ...others, peerId: id, isPolite, say: (type, content) => say(type, { to: id, ...content }) },
      share.hosts,
    );
    this.media = new PeerMedia(this.link.connection, {
      ...others,
      isPolite,
      getProtocol: () => this.protocol,
      onStream: (stream) => {
        if (stream === this.media.stream) callbacks.onRemoteStream(id, stream);
        else callbacks.onRemoteScreenStream(id, stream);
      },
    });
    this.control = new ControlChannel(this.link.connection, isPolite);
    this.control.onInput = (message) => callbacks.onControlInput?.(id, message);
    this.control.onEnd = () => callbacks.onControlRevoke?.(id, this.name);

    this.link.onStateChange = (state) => {
      callbacks.onPeerConnectionState(id, state);
      // They may have been taken off the screen, or not been shown yet, and the browser won't announce them again.
      if (state === 'connected') this.media.tellStreams();
    };
    this.link.onOfferTaken = (isFirst) => this.bind(isFirst);
    this.link.findUnsent = () => this.media.findUnsent();
    this.link.begin();
  }

  /** A participant's offer may arrive before the room has told their name and protocol. */
  introduce(name: string, protocol: number | undefined): void {
    this.name = name;
    if (this.protocol !== undefined || protocol === undefined) return;
    this.protocol = protocol;
    void this.link.run(() => this.bind(false));
  }

  /** The tracks are put on the lines in a later step, so that the answer is sent first. */
  private bind(isFirstOffer: boolean): void {
    this.media.bind(isFirstOffer);
    void this.link.run(() => this.media.sendWaiting());
  }

  async sample(): Promise<StatsSample> {
    const { connection } = this.link;
    if (connection.connectionState !== 'connected') return emptyStatsSample();
    try {
      return { ...parseStatsReport(await connection.getStats()), ...(await this.media.cameraStats()) };
    } catch {
      return emptyStatsSample();
    }
  }

  close(): void {
    this.control.close();
    this.link.close();
    this.share.callbacks.onReleaseStream(this.media.stream);
    this.share.callbacks.onReleaseStream(this.media.screenStream);
  }
}
