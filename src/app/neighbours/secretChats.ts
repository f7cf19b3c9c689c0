// What the app takes from the secret chats. There are none yet.
import type { MobileGateway } from '../../phone/mobileGateway';
import type { SecretConversations } from '../../ui/messages/inbox/conversationList';

/** Null while secret chats are off on this device. */
export const useSecretChats = (_gateway: MobileGateway): SecretConversations | null => null;

/** Asks what is to become of the device's secret chats, and then signs out. */
export const useSecretSignOut = (_gateway: MobileGateway, signOut: () => void): (() => void) => signOut;

/** Whether the other person lets their secret messages leave the chat. */
export const forwardOutAllowed = (_gateway: MobileGateway, _peerId: string): boolean => false;
