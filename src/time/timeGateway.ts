import type { Roster } from '../gateway/community/records';
import type { ServerFeatures } from '../gateway/line/features';
import type { Community } from '../vocabulary/community/communities';
import type { MyPerms } from '../vocabulary/community/permissions';
import type { WorkLocationApi } from './places/workLocationSync';
import type { TimeApi } from './timeSync';

/** What the models of the time screens read and call of the account. */
export interface TimeGateway {
  readonly time: TimeApi;
  readonly workPlaces: WorkLocationApi;
  readonly communities: ReadonlyMap<string, Community>;
  readonly communityPerms: ReadonlyMap<string, MyPerms>;
  readonly communityRosters: ReadonlyMap<string, Roster>;
  readonly features: ServerFeatures;
  readonly authed: boolean;
  requestRoster(communityId: string): void;
  /** Has the next refusal of such a frame told to `handler` alone. Gives back how to let go of the claim. */
  claimCommunityError(
    frameType: string,
    ref: string | null | undefined,
    handler: (error: string) => void,
  ): () => void;
  subscribe(listener: () => void): () => void;
}
