import { BROKEN, type Socket, type SocketOpener, type SocketState } from '../network/socket';

/** A socket whose other end is the test. */
export class FakeSocket implements Socket {
  readyState: SocketState = 'connecting';
  bufferedAmount = 0;
  onOpen: (() => void) | null = null;
  onMessage: ((text: string) => void) | null = null;
  onClose: ((code: number, reason: string) => void) | null = null;
  /** Every text written, oldest first. */
  readonly sent: string[] = [];

  constructor(readonly url: string) {}

  send(text: string) {
    if (this.readyState === 'connecting') throw new Error('The socket is still connecting');
    if (this.readyState === 'open') this.sent.push(text);
  }

  /** As in the browser, the close event follows later: call `drop` for it. */
  close() {
    if (this.readyState !== 'closed') this.readyState = 'closing';
  }

  /** The frames written so far, parsed. */
  get frames(): { type: string; [field: string]: unknown }[] {
    return this.sent.map((text) => JSON.parse(text));
  }

  /** The server takes the connection. */
  accept() {
    this.readyState = 'open';
    this.onOpen?.();
  }

  /** The server sends a frame, or a text as it stands. */
  deliver(frame: object | string) {
    this.onMessage?.(typeof frame === 'string' ? frame : JSON.stringify(frame));
  }

  /** The connection is gone, whoever ended it. */
  drop(code = BROKEN) {
    if (this.readyState === 'closed') return;
    this.readyState = 'closed';
    this.onClose?.(code, '');
  }
}

/** An opener and the sockets it has opened, oldest first. */
export function createFakeSockets(): { open: SocketOpener; sockets: FakeSocket[]; last(): FakeSocket } {
  const sockets: FakeSocket[] = [];
  return {
    sockets,
    open(url) {
      const socket = new FakeSocket(url);
      sockets.push(socket);
      return socket;
    },
    last() {
      const socket = sockets.at(-1);
      if (!socket) throw new Error('No socket was opened');
      return socket;
    },
  };
}
