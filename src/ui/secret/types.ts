// The secret chats as their screens get them: the state to draw, and the controller that changes it.
import type { SecretDmController } from '../../secretchat/messages/controller';
import type { SecretDmState } from '../../secretchat/messages/messageState';
import type { SecretSyncController } from '../../secretchat/sync/controller';
import type { SecretSyncState } from '../../secretchat/sync/syncState';

/** Identities and devices of this account and of the friends. */
export interface SecretIdentity {
  readonly state: SecretSyncState;
  readonly controller: SecretSyncController;
}

/** The threads and their messages. */
export interface SecretMessages {
  readonly state: SecretDmState;
  readonly controller: SecretDmController;
}
