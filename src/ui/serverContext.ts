import { createContext, useContext } from 'react';
import { createStore, type Readable } from '../state/store';
import { DEFAULT_SERVER_URL } from '../vocabulary/config';

/** The server whose pictures, animations and invites the screens show. */
export interface ServerOnScreen {
  readonly serverUrl: string;
  /** Rises with each connection: what could not be fetched may be there now. */
  readonly connections: Readable<number>;
  /** Takes an invite to this server into the app. False for any other address, which the caller has to open itself. */
  openInvite(address: string): boolean;
}

export const ServerContext = createContext<ServerOnScreen>({
  serverUrl: DEFAULT_SERVER_URL,
  connections: createStore(0),
  openInvite: () => false,
});

export const useServer = (): ServerOnScreen => useContext(ServerContext);
