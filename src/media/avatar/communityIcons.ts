// How a community's picture is changed: the server says where it may be put, and takes it into use on demand.
import type { SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import { byId, fields, text } from '../../gateway/readers';
import type { GatewayBase } from '../../gateway/subsystem';
import { createSynchroniser, type Handlers } from '../../gateway/synchroniser';
import { communityIconSends } from '../sends';
import type { PutGrant } from '../types';

const LIVE_WAIT_MS = 12_000;
const GRANT_WAIT_MS = 20_000;

const frames = {
  'community-icon-upload-grant': fields({ communityId: text, url: text, headers: byId(text) }),
};

export function createCommunityIconSync(hosts: Pick<GatewayBase, 'sender' | 'awaitLive' | 'clock'>) {
  const send = hosts.sender(communityIconSends);
  const grants = new Waiters<PutGrant | null, SentBy<typeof communityIconSends>>({ ...hosts, send });
  const api = {
    /** Where the picture may be put; null when the server can't be reached. */
    requestCommunityIcon: (communityId: string, picture: Blob) =>
      grants.ask(communityId, {
        frame: { type: 'community-icon-upload-request', communityId, size: picture.size, mime: picture.type },
        liveMs: LIVE_WAIT_MS,
        offline: null,
        replyMs: GRANT_WAIT_MS,
        noReply: null,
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
