import type { Concern } from '../concern';
import type { Hub } from '../hub';
import type { Account } from '../people/accounts';
import { announceCard, tellSelf } from '../people/presence';
import { grantFor, replacePicture, takeBrought } from './facePictures';

function setPicture(account: Account, picture: Blob | undefined, hub: Hub): void {
  const { avatarUrl: old, ...profile } = account.profile;
  const avatarUrl = replacePicture(old, picture, hub.world);
  account.profile = avatarUrl ? { ...profile, avatarUrl } : profile;
  tellSelf(account, hub);
  announceCard(account, hub);
}

export const avatars: Concern = {
  frames: {
    'avatar-upload-request'({ account, send }, frame, { world }) {
      const grant = grantFor(account, frame, world);
      if (grant) send({ type: 'avatar-upload-grant', ...grant });
    },
    async 'avatar-commit'({ account }, _frame, hub) {
      const picture = await takeBrought(account);
      if (picture) setPicture(account, picture, hub);
    },
    'avatar-clear': ({ account }, _frame, hub) => setPicture(account, undefined, hub),
  },
  features: { avatars: true },
};
