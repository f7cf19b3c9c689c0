import { secretThreadText } from '../../../secretchat/texts/thread';
import type { Friend } from '../../../vocabulary/people/people';
import { ActionButton } from '../../controls/ActionButton';
import type { SecretIdentity, SecretMessages } from '../types';
import { SecretContactRow } from './SecretContactRow';

const TEXT = secretThreadText;

interface SecretContactProps {
  readonly friend: Friend;
  readonly secret: SecretIdentity;
  readonly messages: SecretMessages;
  readonly onOpen: () => void;
}

/** The part of a friend's profile about the secret chat with them. Shows nothing while secret chats are off. */
export function SecretContact({ friend, secret, messages, onOpen }: SecretContactProps) {
  const { userId, displayName } = friend;
  if (!secret.state.enabled) return null;
  const isStarted = messages.state.threads.some(({ id }) => id === userId);
  return (
    <>
      <ActionButton
        tone="plain"
        small
        icon="lock"
        label={isStarted ? TEXT.open : TEXT.start}
        onPress={onOpen}
      />
      <SecretContactRow key={userId} userId={userId} name={displayName} secret={secret} />
    </>
  );
}
