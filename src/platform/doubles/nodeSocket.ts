import { WebSocket } from 'ws';
import { type SocketOpener, wrapSocket } from '../network/socket';

/** For engines that run in Node, which has no socket of its own before version 22. */
export const openNodeSocket: SocketOpener = (url) => {
  const raw = new WebSocket(url);
  // An error that nobody hears would end the process.
  raw.onerror = () => {};
  return wrapSocket(raw);
};
