import type { Friend } from '../../../vocabulary/people/people';
import type { SelfViewProps } from '../shellContext';

/** There are no secret chats yet. */
export const SecretView = (_: SelfViewProps & { readonly friend: Friend }) => null;
