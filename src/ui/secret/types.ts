// The secret chats as their screens take them: what is known, and whom to ask for a change.
import type { SecretDmController } from '../../secretchat/messages/controller';
import type { SecretDmState } from '../../secretchat/messages/messageState';
import type { SecretSyncController } from '../../secretchat/sync/controller';
import type { SecretSyncState } from '../../secretchat/sync/syncState';

/** Whose devices may read them: this account's and the friends'. */
export interface SecretIdentity {
  readonly state: SecretSyncState;
  readonly controller: SecretSyncController;
}

/** The messages themselves. */
export interface SecretMessages {
  readonly state: SecretDmState;
  readonly controller: SecretDmController;
}
