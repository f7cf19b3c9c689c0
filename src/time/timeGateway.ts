import type { CommunityApi } from '../gateway/community/sync';
import type { ServerFeatures } from '../gateway/line/features';
import type { WorkLocationApi } from './places/workLocationSync';
import type { TimeApi } from './timeSync';

/** The part of the gateway that the models of the time screens use. */
export interface TimeGateway {
  readonly time: TimeApi;
  readonly workPlaces: WorkLocationApi;
  readonly communities: Pick<
    CommunityApi,
    'all' | 'perms' | 'rosters' | 'requestRoster' | 'claimError' | 'tellError'
  >;
  readonly features: ServerFeatures;
  readonly authed: boolean;
  subscribe(listener: () => void): () => void;
}
