import { type SecureStore, secureStore } from '../../platform/storage/secureStore';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';

const TOKEN_KEY = 'rozerivu.sessionToken';
const SERVER_KEY = 'rozerivu.serverUrl';
const OWNER_KEY = 'rozerivu.owner';

export type SecureTokenStore = {
  getToken(): Promise<string | null>;
  setToken(token: string): Promise<void>;
  clearToken(): Promise<void>;
  /** Null while the person follows the default server. */
  getServerUrl(): Promise<string | null>;
  setServerUrl(url: string | null): Promise<void>;
  /** Names the account whose things this device keeps, also once its session has ended. */
  getOwner(): Promise<string | null>;
  setOwner(name: string | null): Promise<void>;
};

export const createTokenStore = (store: SecureStore): SecureTokenStore => ({
  getToken: () => store.get(TOKEN_KEY),
  setToken: (token) => store.set(TOKEN_KEY, token),
  clearToken: () => store.delete(TOKEN_KEY),
  getServerUrl: () => store.get(SERVER_KEY),
  setServerUrl: (url) =>
    url && url !== DEFAULT_SERVER_URL ? store.set(SERVER_KEY, url) : store.delete(SERVER_KEY),
  getOwner: () => store.get(OWNER_KEY),
  setOwner: (name) => (name === null ? store.delete(OWNER_KEY) : store.set(OWNER_KEY, name)),
});

export const secureTokenStore = createTokenStore(secureStore);
