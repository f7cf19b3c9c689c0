// The people of a thread, as its components show them.
import type { Mention } from '../../vocabulary/chat/messages';
import type { ResolvedAuthor } from '../../vocabulary/people/names';
import type { ProfileTarget } from '../../vocabulary/people/people';

export interface ThreadAuthor extends ResolvedAuthor {
  readonly discriminator?: string;
  readonly avatarUrl?: string;
  readonly avatarAccent?: string;
  readonly profile?: ProfileTarget;
}

export const UNKNOWN_SENDER: ThreadAuthor = { name: 'Unknown', isBot: false };

export type AuthorOf = (userId: string, fromKind?: 'bot') => ThreadAuthor | null | undefined;

/** The author of a message, as far as the thread knows them. */
export const authorOf = (
  { resolveAuthor }: { readonly resolveAuthor: AuthorOf },
  { fromUserId, fromKind }: { readonly fromUserId?: string; readonly fromKind?: 'bot' },
): ThreadAuthor => (fromUserId && resolveAuthor(fromUserId, fromKind)) || UNKNOWN_SENDER;

export interface MentionCandidate extends Mention {
  /** A number such as "#0001", for people who share their name with another. */
  readonly tag?: string;
  readonly avatarAccent?: string;
  readonly avatarUrl?: string;
}

export interface SeenByMember {
  readonly userId: string;
  readonly displayName: string;
  readonly avatarAccent?: string;
  readonly avatarUrl?: string;
}
