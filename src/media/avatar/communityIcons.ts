// Changes a community's picture: the caller requests an upload address, uploads the picture there and commits it.
import type { SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import { byId, fields, text } from '../../gateway/readers';
import type { GatewayBase } from '../../gateway/subsystem';
import { createSynchroniser, type Handlers } from '../../gateway/synchroniser';
import { communityIconSends, FILE_LIVE_WAIT_MS } from '../sends';
import type { PutGrant } from '../types';

const frames = {
  'community-icon-upload-grant': fields({ communityId: text, url: text, headers: byId(text) }),
};

export function createCommunityIconSync(hosts: Pick<GatewayBase, 'sender' | 'awaitLive' | 'clock'>) {
  const send = hosts.sender(communityIconSends);
  const grants = new Waiters<PutGrant | null, SentBy<typeof communityIconSends>>({ ...hosts, send });
  const api = {
    /** Where to upload the picture; null when the server doesn't answer. */
    requestCommunityIcon: (communityId: string, picture: Blob) =>
      grants.ask(communityId, {
        frame: { type: 'community-icon-upload-request', communityId, size: picture.size, mime: picture.type },
        liveMs: FILE_LIVE_WAIT_MS,
        offline: null,
      }),
    commitCommunityIcon: (communityId: string) => void send({ type: 'community-icon-commit', communityId }),
    clearCommunityIcon: (communityId: string) => void send({ type: 'community-icon-clear', communityId }),
  };
  const handlers: Handlers<typeof frames> = {
    'community-icon-upload-grant': ({ communityId, url, headers }) =>
      void grants.end(communityId, { url, headers }),
  };
  return createSynchroniser({
    api: { get: () => api, subscribe: () => () => {} },
    frames,
    handlers,
    reset: () => grants.endAll(null),
  });
}
