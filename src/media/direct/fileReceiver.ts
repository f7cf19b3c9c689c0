import type { Bytes } from '../../e2e/bytes';
import { breaking, FileChannelError } from './fileChannelError';
import type { FileEnd, FileLine, TransferredFile } from './fileEnds';
import type { FileFrame, FileMeta } from './fileFrames';

export interface FileReceiverOptions extends TransferredFile {
  readonly role: 'receive';
  /** Opens the partial file, and gives how many bytes of it are stored already. */
  getResumeOffset(): Promise<number>;
  writeChunk(bytes: Bytes): void | Promise<void>;
  /** The SHA-256 of all bytes stored, in lower-case hex. */
  hashReceived(): Promise<string>;
  /** Puts the complete file, whose hash was right, into the store. */
  finalize(): Promise<void>;
  /** The name and type that the sender gives the file. */
  onMeta?(meta: Pick<FileMeta, 'name' | 'mime'>): void;
}

/** Asks for the missing bytes, and answers `done` only when the file has the hash that was agreed on. */
export class FileReceiver implements FileEnd {
  private isStreaming = false;
  private isStopped = false;
  moved = 0;

  constructor(
    private readonly options: FileReceiverOptions,
    private readonly line: FileLine,
  ) {}

  get isComplete(): boolean {
    return this.isStreaming && this.moved >= this.options.size;
  }

  open(): void {}

  take(frame: FileFrame): void | Promise<void> {
    switch (frame.t) {
      case 'meta':
        return this.prepare(frame);
      case 'eof':
        return this.finish();
      default:
        throw new FileChannelError('protocol', `unexpected frame ${frame.t} on receiver`, {
          resumable: false,
        });
    }
  }

  async takeBytes(bytes: Bytes): Promise<void> {
    if (this.moved + bytes.length > this.options.size) {
      throw new FileChannelError('protocol', 'over-run past declared size', { resumable: false });
    }
    await breaking('write failed', () => this.options.writeChunk(bytes));
    this.moved += bytes.length;
    this.line.progress();
  }

  stop(): void {
    this.isStopped = true;
  }

  private async prepare(meta: FileMeta): Promise<void> {
    const { transferId, size, sha256, getResumeOffset, onMeta } = this.options;
    if (meta.transferId !== transferId) {
      throw new FileChannelError('protocol', 'meta transferId mismatch', { resumable: false });
    }
    // The sender repeats `meta` until the first answer arrives.
    if (this.isStreaming) return;
    if (meta.size !== size || meta.sha256 !== sha256) {
      throw new FileChannelError('protocol', 'meta does not match this transfer', { resumable: false });
    }
    onMeta?.(meta);
    this.moved = await breaking('open failed', getResumeOffset);
    this.isStreaming = true;
    this.line.progress();
    this.line.say({ t: 'resume', offset: this.moved });
  }

  private async finish(): Promise<void> {
    const hash = await breaking('hash failed', this.options.hashReceived);
    if (this.isStopped) return;
    if (hash !== this.options.sha256)
      throw new FileChannelError('hash-mismatch', 'sha256 mismatch', { resumable: false });
    await breaking('finalize failed', this.options.finalize, 'finalize-failed');
    if (this.isStopped) return;
    this.line.say({ t: 'done' });
    this.line.succeed();
  }
}
