import { createContext, useContext } from 'react';
import { createStore, type Readable } from '../state/store';
import { DEFAULT_SERVER_URL } from '../vocabulary/config';

/** The server that pictures, animations and invites on the screens come from. */
export interface ServerOnScreen {
  readonly serverUrl: string;
  /** Increases with each connection, so that failed downloads are tried again. */
  readonly connections: Readable<number>;
  /** Opens an invite to this server in the app. Returns false for any other address, which the caller has to open. */
  openInvite(address: string): boolean;
}

export const ServerContext = createContext<ServerOnScreen>({
  serverUrl: DEFAULT_SERVER_URL,
  connections: createStore(0),
  openInvite: () => false,
});

export const useServer = (): ServerOnScreen => useContext(ServerContext);
