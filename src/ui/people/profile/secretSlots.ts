// The places on a friend's profile that belong to secret chats. One that holds nothing yet is not drawn.
import type { ComponentType } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';

export interface SecretSlots {
  /** Whether the friend's keys are verified, and the way to verify them. */
  SecretContactRow?: ComponentType<{
    readonly userId: string;
    readonly name: string;
    readonly secret: MobileGateway['secret'];
  }>;
  /** Opens or starts the secret chat. */
  SecretChatEntry?: ComponentType<{
    readonly userId: string;
    readonly secret: MobileGateway['secret'];
    readonly secretDms: MobileGateway['secretDms'];
    readonly onOpen: () => void;
  }>;
}

export const secretSlots: SecretSlots = {};
