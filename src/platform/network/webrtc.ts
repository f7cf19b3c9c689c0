// Connections from device to device, as the standard has them, with two differences: calls that are pending when a
// connection closes are rejected, and a data channel carries texts and byte arrays.

import type { MediaTrack, MediaTracks } from '../capture/mediaStreams';
import { log } from '../log';

export interface IceServer {
  readonly urls: string | readonly string[];
  readonly username?: string;
  readonly credential?: string;
}

export type SessionDescription = RTCSessionDescriptionInit;
/** In the form in which it is sent to the other end. */
export type IceCandidate = RTCIceCandidateInit;
export type StatsReport = ReadonlyMap<string, Readonly<Record<string, unknown>>>;
export type VideoCodec = RTCRtpCodec;
type Direction = 'sendrecv' | 'sendonly' | 'recvonly' | 'inactive';

export interface TrackSender {
  readonly track: MediaTrack | null;
  replaceTrack(track: MediaTrack | null): Promise<void>;
  getParameters(): RTCRtpSendParameters;
  setParameters(parameters: RTCRtpSendParameters): Promise<void>;
  getStats(): Promise<StatsReport>;
}

interface TrackReceiver {
  readonly track: MediaTrack;
  getStats(): Promise<StatsReport>;
}

/** One media line, which both ends may send on. */
export interface Transceiver {
  readonly mid: string | null;
  direction: Direction;
  readonly currentDirection: Direction | 'stopped' | null;
  readonly sender: TrackSender;
  readonly receiver: TrackReceiver;
  setCodecPreferences(codecs: VideoCodec[]): void;
}

export interface RemoteTrack {
  readonly track: MediaTrack;
  readonly transceiver: Transceiver;
  readonly streams: readonly MediaTracks[];
}

export interface DataChannel {
  readonly label: string;
  readonly readyState: 'connecting' | 'open' | 'closing' | 'closed';
  /** Bytes that were sent and have not left this device yet. */
  readonly bufferedAmount: number;
  /** `onBufferedAmountLow` comes when the amount falls to this. */
  bufferedAmountLowThreshold: number;
  /** Throws unless the channel is open. */
  send(data: string | Uint8Array<ArrayBuffer>): void;
  close(): void;
  onOpen: (() => void) | null;
  onMessage: ((data: string | Uint8Array<ArrayBuffer>) => void) | null;
  onClose: (() => void) | null;
  onError: (() => void) | null;
  onBufferedAmountLow: (() => void) | null;
}

export interface PeerConnection {
  readonly connectionState: RTCPeerConnectionState;
  readonly iceConnectionState: RTCIceConnectionState;
  readonly signalingState: RTCSignalingState;
  readonly localDescription: SessionDescription | null;
  readonly remoteDescription: SessionDescription | null;
  createOffer(): Promise<SessionDescription>;
  createAnswer(): Promise<SessionDescription>;
  /** Without a description it makes the one that is due. */
  setLocalDescription(description?: SessionDescription): Promise<void>;
  setRemoteDescription(description: SessionDescription): Promise<void>;
  addIceCandidate(candidate: IceCandidate): Promise<void>;
  createDataChannel(
    label: string,
    options?: { readonly ordered?: boolean; readonly maxRetransmits?: number },
  ): DataChannel;
  addTrack(track: MediaTrack, ...streams: MediaTracks[]): TrackSender;
  addTransceiver(track: MediaTrack | 'audio' | 'video', options: { direction: Direction }): Transceiver;
  getTransceivers(): Transceiver[];
  setIceServers(servers: readonly IceServer[]): void;
  restartIce(): void;
  getStats(): Promise<StatsReport>;
  /** Settles like the work, or rejects when the connection is closed first; for steps of its senders. */
  whileOpen<T>(work: Promise<T>): Promise<T>;
  /** Closes the connection; pending calls are rejected. */
  close(): void;
  onIceCandidate: ((candidate: IceCandidate) => void) | null;
  onDataChannel: ((channel: DataChannel) => void) | null;
  onTrack: ((remote: RemoteTrack) => void) | null;
  onNegotiationNeeded: (() => void) | null;
  onSignalingStateChange: (() => void) | null;
  onIceConnectionStateChange: (() => void) | null;
  onConnectionStateChange: (() => void) | null;
}

/** Makes a connection that does nothing yet. */
export type PeerConnector = (iceServers: readonly IceServer[]) => PeerConnection;

function wrapChannel(raw: RTCDataChannel): DataChannel {
  raw.binaryType = 'arraybuffer';
  const channel: DataChannel = {
    label: raw.label,
    get readyState() {
      return raw.readyState;
    },
    get bufferedAmount() {
      return raw.bufferedAmount;
    },
    get bufferedAmountLowThreshold() {
      return raw.bufferedAmountLowThreshold;
    },
    set bufferedAmountLowThreshold(bytes) {
      raw.bufferedAmountLowThreshold = bytes;
    },
    send: (data) => raw.send(data as string),
    close: () => raw.close(),
    onOpen: null,
    onMessage: null,
    onClose: null,
    onError: null,
    onBufferedAmountLow: null,
  };
  raw.onopen = () => channel.onOpen?.();
  raw.onmessage = ({ data }: { data: string | ArrayBuffer }) =>
    channel.onMessage?.(typeof data === 'string' ? data : new Uint8Array(data));
  raw.onclose = () => channel.onClose?.();
  raw.onerror = () => channel.onError?.();
  raw.onbufferedamountlow = () => channel.onBufferedAmountLow?.();
  return channel;
}

function isUsable(server: RTCIceServer): boolean {
  try {
    new RTCPeerConnection({ iceServers: [server] }).close();
    return true;
  } catch (error) {
    log.warn(`[webrtc] left out the ICE server ${server.urls}`, error);
    return false;
  }
}

/** For one address that it can't use, the browser refuses the whole list; then it gets only the others. */
function configure<T>(servers: readonly IceServer[], apply: (configuration: RTCConfiguration) => T): T {
  try {
    return apply({ iceServers: [...servers] as RTCIceServer[] });
  } catch {
    const addresses = servers.flatMap((server) => [server.urls].flat().map((urls) => ({ ...server, urls })));
    return apply({ iceServers: addresses.filter(isUsable) });
  }
}

export const connectPeer: PeerConnector = (iceServers) => {
  const raw = configure(iceServers, (configuration) => new RTCPeerConnection(configuration));
  let end!: (reason: Error) => void;
  const closed = new Promise<never>((_, reject) => {
    end = reject;
  });
  closed.catch(() => {});
  // The browser never settles what a connection was doing when it was closed.
  const whileOpen = <T>(work: Promise<T>): Promise<T> => Promise.race([work, closed]);

  const connection: PeerConnection = {
    get connectionState() {
      return raw.connectionState;
    },
    get iceConnectionState() {
      return raw.iceConnectionState;
    },
    get signalingState() {
      return raw.signalingState;
    },
    get localDescription() {
      return raw.localDescription;
    },
    get remoteDescription() {
      return raw.remoteDescription;
    },
    createOffer: () => whileOpen(raw.createOffer()),
    createAnswer: () => whileOpen(raw.createAnswer()),
    setLocalDescription: (description) => whileOpen(raw.setLocalDescription(description)),
    setRemoteDescription: (description) => whileOpen(raw.setRemoteDescription(description)),
    addIceCandidate: (candidate) => whileOpen(raw.addIceCandidate(candidate)),
    createDataChannel: (label, options) => wrapChannel(raw.createDataChannel(label, options)),
    addTrack: (track, ...streams) =>
      raw.addTrack(track as MediaStreamTrack, ...(streams as MediaStream[])) as TrackSender,
    addTransceiver: (track, options) => raw.addTransceiver(track as MediaStreamTrack, options) as Transceiver,
    getTransceivers: () => raw.getTransceivers() as Transceiver[],
    setIceServers: (servers) => configure(servers, (configuration) => raw.setConfiguration(configuration)),
    restartIce: () => raw.restartIce(),
    getStats: () => whileOpen(raw.getStats()) as Promise<StatsReport>,
    whileOpen,
    close() {
      raw.close();
      end(new Error('The connection is closed'));
    },
    onIceCandidate: null,
    onDataChannel: null,
    onTrack: null,
    onNegotiationNeeded: null,
    onSignalingStateChange: null,
    onIceConnectionStateChange: null,
    onConnectionStateChange: null,
  };
  // The last one is empty and says that there are no more.
  raw.onicecandidate = ({ candidate }) => candidate && connection.onIceCandidate?.(candidate.toJSON());
  raw.ondatachannel = ({ channel }) => connection.onDataChannel?.(wrapChannel(channel));
  raw.ontrack = (event) => connection.onTrack?.(event as RemoteTrack);
  raw.onnegotiationneeded = () => connection.onNegotiationNeeded?.();
  raw.onsignalingstatechange = () => connection.onSignalingStateChange?.();
  raw.oniceconnectionstatechange = () => connection.onIceConnectionStateChange?.();
  raw.onconnectionstatechange = () => connection.onConnectionStateChange?.();
  return connection;
};

/** The video codecs that this device can receive and send; null where the browser doesn't say. */
export const videoCodecs = {
  ofReceiver: (): readonly VideoCodec[] | null => RTCRtpReceiver.getCapabilities?.('video')?.codecs ?? null,
  ofSender: (): readonly VideoCodec[] | null => RTCRtpSender.getCapabilities?.('video')?.codecs ?? null,
};
