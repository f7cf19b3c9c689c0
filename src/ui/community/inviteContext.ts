import { createContext, useContext } from 'react';
import type { InvitePreview } from '../../vocabulary/community/communities';

/** What invite cards in messages need from the gateway and the shell. */
export type InviteContext = {
  readonly inviteBase: string;
  readonly inviteInfoByCode: ReadonlyMap<string, InvitePreview>;
  readonly ensureInvitePreview: (code: string) => void;
  readonly peekInvite: (code: string) => void;
  readonly acceptCommunityInvite: (code: string) => void;
  readonly isMember: (communityId: string) => boolean;
  readonly openCommunity: (communityId: string) => void;
};

const Context = createContext<InviteContext | null>(null);

export const InviteProvider = Context.Provider;
export const useInvite = (): InviteContext | null => useContext(Context);
