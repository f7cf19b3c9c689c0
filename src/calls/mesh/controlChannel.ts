import type { DataChannel, PeerConnection } from '../../platform/network/webrtc';

const LABEL = 'control';
/** With more bytes than this waiting, new input is dropped: a slow connection would fall further and further behind. */
const CONTROL_CHANNEL_MAX_BUFFERED = 262_144;

/** Carries presses and movements to a shared screen. Late ones are worth less than none, so nothing is sent again. */
export class ControlChannel {
  onInput: (message: unknown) => void = () => {};
  onEnd: () => void = () => {};
  private channel: DataChannel | null = null;

  constructor(connection: PeerConnection, isPolite: boolean) {
    connection.onDataChannel = (channel) => {
      if (isPolite && channel.label === LABEL) this.bind(channel);
    };
    if (!isPolite) this.bind(connection.createDataChannel(LABEL, { ordered: false, maxRetransmits: 0 }));
  }

  get isOpen(): boolean {
    return this.channel?.readyState === 'open';
  }

  /** Returns false when the message was dropped. */
  send(message: unknown): boolean {
    const { channel } = this;
    if (channel?.readyState !== 'open' || channel.bufferedAmount > CONTROL_CHANNEL_MAX_BUFFERED) return false;
    channel.send(JSON.stringify(message));
    return true;
  }

  close(): void {
    const { channel } = this;
    if (!channel) return;
    this.channel = null;
    channel.close();
    this.onEnd();
  }

  private bind(channel: DataChannel): void {
    this.channel = channel;
    channel.onMessage = (data) => {
      let message: unknown;
      try {
        message = JSON.parse(String(data));
      } catch {
        return;
      }
      this.onInput(message);
    };
    channel.onClose = () => {
      if (channel !== this.channel) return;
      this.channel = null;
      this.onEnd();
    };
  }
}
