import { type Cancel, systemClock } from '../../platform/clock';
import { log } from '../../platform/log';
import { openSocket } from '../../platform/network/socket';
import { connectPeer, type DataChannel } from '../../platform/network/webrtc';
import { createOpQueue } from '../../vocabulary/opQueue';
import { DirectLink, type LinkHosts, type RoomOptions } from './directLink';
import { FileChannelError } from './fileChannelError';
import type { FileEnd, FileLine } from './fileEnds';
import { abortReasonLabel, decodeControlFrame, encodeControlFrame, type FileFrame } from './fileFrames';
import { FileReceiver, type FileReceiverOptions } from './fileReceiver';
import { FileSender, type FileSenderOptions } from './fileSender';

const STALL_CHECK_MS = 5000;
const STALL_TIMEOUT_MS = 60_000;
/** A stall check that comes this late means that the device slept, which is no stall. */
const LATE_CHECK_MS = 15_000;
const CLOSE_DELAY_MS = 250;

interface FileChannelCallbacks {
  onProgress(moved: number, size: number): void;
  /** Either `onDone` or `onError` is called, once, unless the channel is closed first. */
  onDone(): void;
  onError(error: FileChannelError): void;
}

export type FileChannelOptions = RoomOptions &
  FileChannelCallbacks &
  (FileSenderOptions | FileReceiverOptions);

/**
 * Sends or receives one file, once. Any fault ends the channel; a new one resumes after the bytes that the receiver has
 * kept.
 */
export class FileChannel {
  private readonly link: DirectLink;
  private readonly end: FileEnd;
  private channel: DataChannel | null = null;
  private isOver = false;
  private stopStallCheck: Cancel | null = null;
  private stopClosing: Cancel | null = null;
  /** Handles one message after another, so that a chunk is written before the next message is read. */
  private readonly inbox = createOpQueue((error) => this.fail(error));

  constructor(
    private readonly options: FileChannelOptions,
    private readonly hosts: LinkHosts = { clock: systemClock, openSocket, connectPeer },
  ) {
    this.link = new DirectLink({ ...options, offers: options.role === 'send' }, hosts);
    this.link.onChannel = (channel) => this.bind(channel);
    this.link.onFailure = (error) => this.fail(error);
    const line: FileLine = {
      clock: hosts.clock,
      say: (frame) => this.say(frame),
      progress: () => this.isOver || options.onProgress(this.end.moved, options.size),
      succeed: () => this.succeed(),
      fail: (error) => this.fail(error),
    };
    this.end = options.role === 'send' ? new FileSender(options, line) : new FileReceiver(options, line);
  }

  start(): void {
    this.link.open();
    this.watchForStalls();
  }

  /** Ends the transfer without calling `onDone` or `onError`. */
  close(): void {
    if (!this.isOver) this.letGo();
  }

  /** Closes the connection a moment later, so that the last frame still arrives. */
  private finish(): void {
    this.isOver = true;
    this.end.stop();
    this.stopStallCheck?.();
    this.stopClosing = this.hosts.clock.setTimer(CLOSE_DELAY_MS, () => this.letGo());
  }

  private letGo(): void {
    this.isOver = true;
    this.end.stop();
    this.stopStallCheck?.();
    this.stopClosing?.();
    if (this.channel) {
      this.channel.onOpen = this.channel.onMessage = this.channel.onClose = this.channel.onError = null;
      this.channel.close();
    }
    this.link.close();
  }

  private say(frame: FileFrame): void {
    if (this.channel?.readyState === 'open') this.channel.send(encodeControlFrame(frame));
  }

  private bind(channel: DataChannel): void {
    const { role, size } = this.options;
    this.channel = channel;
    channel.onOpen = () => {
      this.end.open(channel);
      this.link.path().then(
        (path) => log.info(`[file] ${role} channel open: ${path}, ${size} bytes`),
        () => {},
      );
    };
    channel.onMessage = (message) => void this.inbox.run(() => this.take(message));
    channel.onClose = () =>
      this.fail(new FileChannelError('connection', 'channel closed', { resumable: true }));
    channel.onError = () =>
      this.fail(new FileChannelError('connection', 'channel error', { resumable: true }));
  }

  private take(message: string | Uint8Array<ArrayBuffer>): void | Promise<void> {
    if (this.isOver) return;
    if (typeof message !== 'string') return this.end.takeBytes(message);
    const frame = decodeControlFrame(message);
    if (!frame) throw new FileChannelError('protocol', 'malformed control frame', { resumable: false });
    if (frame.t !== 'abort') return this.end.take(frame);
    const reason = frame.reason === undefined ? '' : `: ${abortReasonLabel(frame.reason)}`;
    throw new FileChannelError('aborted', `peer aborted${reason}`, { resumable: true });
  }

  private watchForStalls(): void {
    const { clock } = this.hosts;
    let moved = this.end.moved;
    let movedAt = clock.monotonic();
    let checkedAt = movedAt;
    this.stopStallCheck = clock.setTicker(STALL_CHECK_MS, () => {
      const now = clock.monotonic();
      const isLate = now - checkedAt > LATE_CHECK_MS;
      checkedAt = now;
      if (this.end.isComplete) this.stopStallCheck?.();
      else if (isLate || moved !== this.end.moved) {
        moved = this.end.moved;
        movedAt = now;
      } else if (now - movedAt >= STALL_TIMEOUT_MS) {
        const seconds = Math.round((now - movedAt) / 1000);
        this.fail(
          new FileChannelError('connection', `stalled: no data for ${seconds}s`, { resumable: true }),
        );
      }
    });
  }

  private succeed(): void {
    log.info(`[file] ${this.options.role} done (${this.options.size} bytes)`);
    this.finish();
    this.options.onDone();
  }

  private fail(reason: unknown): void {
    // A broken connection after the end only means that the other device has closed it.
    if (this.isOver) {
      this.letGo();
      return;
    }
    const error =
      reason instanceof FileChannelError
        ? reason
        : new FileChannelError('protocol', `frame handler threw: ${reason}`, { resumable: true });
    const { role, size, onError } = this.options;
    const kind = error.resumable ? `${error.kind}, resumable` : error.kind;
    log.warn(`[file] ${role} failed (${kind}): ${error.message} at ${this.end.moved}/${size}`);
    this.say({ t: 'abort', reason: error.reason });
    this.finish();
    onError(error);
  }
}
