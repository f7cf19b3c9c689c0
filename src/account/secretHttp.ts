import { JOIN_TOKEN } from '../vocabulary/config';
import { httpBase } from '../vocabulary/server';
import { type JsonAnswer, NO_ANSWER, postJson } from './jsonPost';

const SECRET_POST_TIMEOUT_MS = 15_000;

type SecretHttpPost = (path: string, fields: object) => Promise<JsonAnswer>;

/** HTTP requests of the secret chats, beside the gateway's socket. Without a server they get `NO_ANSWER`. */
export const mobileSecretHttpPost =
  (serverUrl: string | null): SecretHttpPost =>
  async (path, fields) =>
    serverUrl
      ? postJson(
          httpBase(serverUrl) + path,
          { ...fields, token: JOIN_TOKEN || undefined },
          SECRET_POST_TIMEOUT_MS,
        )
      : NO_ANSWER;
