import type { Bytes } from '../../e2e/bytes';
import type { Cancel } from '../../platform/clock';
import type { DataChannel } from '../../platform/network/webrtc';
import { breaking, FileChannelError } from './fileChannelError';
import type { FileEnd, FileLine, TransferredFile } from './fileEnds';
import type { FileFrame } from './fileFrames';

const FILE_CHUNK_SIZE = 65_536;
/** Bytes in the channel's send buffer: sending pauses at the high mark, and goes on at the low one. */
const BUFFER_HIGH_WATER = 4_194_304;
const BUFFER_LOW_WATER = 1_048_576;
const DRAIN_POLL_MS = 100;

export interface FileSenderOptions extends TransferredFile {
  readonly role: 'send';
  readonly fileName?: string | undefined;
  readonly mime?: string;
  /** The largest binary message, in bytes. */
  readonly chunkSize?: number;
  /** How often `meta` is repeated until the receiver answers; sent once when left out. */
  readonly repeatMetaMs?: number;
  /** At most `length` bytes from `offset` on. */
  readChunk(offset: number, length: number): Promise<Bytes>;
}

/** Announces the file, and sends it from the byte that the receiver asks for. */
export class FileSender implements FileEnd {
  private channel: DataChannel | null = null;
  private offset = 0;
  private isStreaming = false;
  private isStopped = false;
  private stopMeta: Cancel | null = null;
  private stopPoll: Cancel | null = null;
  private goOn: (() => void) | null = null;

  constructor(
    private readonly options: FileSenderOptions,
    private readonly line: FileLine,
  ) {}

  private get backlog(): number {
    return this.channel?.bufferedAmount ?? 0;
  }

  get moved(): number {
    return Math.max(0, this.offset - this.backlog);
  }

  get isComplete(): boolean {
    return this.isStreaming && this.offset >= this.options.size && this.backlog === 0;
  }

  open(channel: DataChannel): void {
    this.channel = channel;
    channel.bufferedAmountLowThreshold = BUFFER_LOW_WATER;
    channel.onBufferedAmountLow = () => this.goOn?.();
    const { transferId, size, sha256, fileName: name, mime, repeatMetaMs } = this.options;
    const announce = () => this.line.say({ t: 'meta', transferId, size, sha256, name, mime });
    announce();
    if (repeatMetaMs) this.stopMeta = this.line.clock.setTicker(repeatMetaMs, announce);
  }

  take(frame: FileFrame): void {
    switch (frame.t) {
      case 'resume':
        if (this.isStreaming) return;
        this.isStreaming = true;
        this.offset = Math.min(frame.offset, this.options.size);
        this.stopMeta?.();
        // The send buffer empties by itself, also after the last byte was put into it; so progress is polled.
        this.stopPoll = this.line.clock.setTicker(DRAIN_POLL_MS, () => {
          this.line.progress();
          if (this.backlog <= BUFFER_LOW_WATER) this.goOn?.();
        });
        breaking('pump failed', () => this.pump()).catch((error) => this.line.fail(error));
        return;
      case 'done':
        this.line.succeed();
        return;
      default:
        throw new FileChannelError('protocol', `unexpected frame ${frame.t} on sender`, { resumable: false });
    }
  }

  takeBytes(): void {}

  stop(): void {
    this.isStopped = true;
    this.stopMeta?.();
    this.stopPoll?.();
    this.goOn?.();
  }

  private async pump(): Promise<void> {
    const { size, chunkSize = FILE_CHUNK_SIZE, readChunk } = this.options;
    while (this.offset < size) {
      if (this.backlog >= BUFFER_HIGH_WATER) await this.drained();
      const bytes = await readChunk(this.offset, Math.min(chunkSize, size - this.offset));
      if (this.isStopped) return;
      if (this.channel?.readyState !== 'open') {
        throw new FileChannelError('connection', 'channel not open during pump', { resumable: true });
      }
      if (bytes.length === 0) {
        throw new FileChannelError('connection', 'source read returned 0 bytes before EOF', {
          resumable: true,
        });
      }
      this.channel.send(bytes);
      this.offset += bytes.length;
    }
    this.line.say({ t: 'eof' });
  }

  private drained(): Promise<void> {
    return new Promise((goOn) => {
      this.goOn = goOn;
    });
  }
}
