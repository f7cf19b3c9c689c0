import { PERM } from '../../src/vocabulary/community/permissions';
import { announce, change, question } from '../communities/communityFrames';
import type { CommunityRecord } from '../communities/communityRecords';
import type { Concern } from '../concern';
import type { Hub } from '../hub';
import { grantFor, replacePicture, takeBrought } from './facePictures';

export function setIcon(community: CommunityRecord, picture: Blob | undefined, hub: Hub): void {
  community.iconUrl = replacePicture(community.iconUrl, picture, hub.world);
  announce(community, hub);
}

export const communityIcons: Concern = {
  frames: {
    'community-icon-upload-request': question(PERM.MANAGE_COMMUNITY, (community, from, frame, { world }) => {
      const grant = grantFor(community, frame, world);
      if (grant) from.send({ type: 'community-icon-upload-grant', communityId: community.id, ...grant });
    }),
    'community-icon-commit': change(PERM.MANAGE_COMMUNITY, (community, _from, _frame, hub) => {
      void takeBrought(community).then((picture) => picture && setIcon(community, picture, hub));
      return undefined;
    }),
    'community-icon-clear': change(PERM.MANAGE_COMMUNITY, (community, _from, _frame, hub) => {
      setIcon(community, undefined, hub);
      return undefined;
    }),
  },
};
