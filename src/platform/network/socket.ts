export type SocketState = 'connecting' | 'open' | 'closing' | 'closed';

/** The code of a connection that broke without a word from the server. */
export const BROKEN = 1006;

/** A connection that carries text messages. Set a handler to null to stop hearing of its event. */
export interface Socket {
  readonly readyState: SocketState;
  /** Bytes that were written and have not left yet. */
  readonly bufferedAmount: number;
  /** Throws while connecting; after the end it does nothing. */
  send(text: string): void;
  close(): void;
  onOpen: (() => void) | null;
  onMessage: ((text: string) => void) | null;
  /** Comes once, also after an error or a connection that never opened, with the server's code and reason. */
  onClose: ((code: number, reason: string) => void) | null;
}

/** Opens a connection at once; throws for an address that can't be one. */
export type SocketOpener = (url: string) => Socket;

const STATES: readonly SocketState[] = ['connecting', 'open', 'closing', 'closed'];

/** What the browser's socket and Node's have in common. */
interface StandardSocket {
  readonly readyState: number;
  readonly bufferedAmount: number;
  send(text: string): void;
  close(): void;
  onopen: unknown;
  onmessage: unknown;
  onclose: unknown;
}

export function wrapSocket(raw: StandardSocket): Socket {
  const socket: Socket = {
    get readyState() {
      return STATES[raw.readyState] ?? 'closed';
    },
    get bufferedAmount() {
      return raw.bufferedAmount;
    },
    send: (text) => raw.send(text),
    close: () => raw.close(),
    onOpen: null,
    onMessage: null,
    onClose: null,
  };
  raw.onopen = () => socket.onOpen?.();
  raw.onmessage = ({ data }: { data: unknown }) => {
    if (typeof data === 'string') socket.onMessage?.(data);
  };
  raw.onclose = ({ code, reason }: { code: number; reason: string }) => socket.onClose?.(code, reason);
  return socket;
}

/** How long a socket that was opened ahead waits to be used. */
const AHEAD_MS = 20_000;

let ahead: { readonly url: string; readonly raw: WebSocket } | null = null;

function takeAhead(url: string): WebSocket | null {
  const raw = ahead?.url === url && ahead.raw.readyState <= WebSocket.OPEN ? ahead.raw : null;
  if (raw) ahead = null;
  return raw;
}

/** Opens the connection that `openSocket` will soon be asked for, so that it is ready by then. */
export function openAhead(url: string): void {
  try {
    const raw = new WebSocket(url);
    ahead = { url, raw };
    setTimeout(() => {
      if (ahead?.raw === raw) raw.close();
    }, AHEAD_MS);
  } catch {
    // `openSocket` will fail for the same reason, and report it.
  }
}

/** A page served over https may open only `wss:` addresses, and those of its own machine. */
export const openSocket: SocketOpener = (url) => {
  const opened = takeAhead(url);
  const socket = wrapSocket(opened ?? new WebSocket(url));
  if (opened?.readyState === WebSocket.OPEN) queueMicrotask(() => socket.onOpen?.());
  return socket;
};
