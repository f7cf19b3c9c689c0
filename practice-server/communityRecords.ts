import type { Community } from '../src/vocabulary/communities';

/** A community as stored; what each member sees of it is computed when it is sent. */
export interface CommunityRecord {
  readonly community: Omit<Community, 'myPerms'>;
  /** Role ids by member. */
  readonly members: Map<string, { roleIds: string[] }>;
}
