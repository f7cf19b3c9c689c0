import { WAITING_FOR_CONNECTION_MS } from '../../vocabulary/chat/timing';
import { useIsForeground } from './useIsForeground';
import { useOverdue } from './useOverdue';

/** Whether the app, in the foreground, has been without a connection for long enough to say so. */
export const useWaitingForConnection = (connected: boolean): boolean =>
  useOverdue(useIsForeground() && !connected, WAITING_FOR_CONNECTION_MS);
