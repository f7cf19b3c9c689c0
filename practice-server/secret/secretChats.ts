import type { Concern } from '../concern';
import { claimDevice, deviceFrames } from './devices';
import { tell } from './dishonesty';
import { keyFrames } from './keyStore';
import { linkingFrames, stopWaiting } from './linking';
import { landDueResets, resetFrames, resetRoutes } from './resets';
import { rosterFrames } from './rosters';
import { deliverWaiting, secretMessageFrames } from './secretMessages';
import { lineOf, secretsOf } from './secretRecords';

/** Encrypted chats: the server stores and forwards everything, and can read none of it. */
export const secretChats: Concern = {
  frames: {
    ...deviceFrames,
    ...keyFrames,
    ...rosterFrames,
    ...resetFrames,
    ...linkingFrames,
    ...secretMessageFrames,
    'secret-device-claim'(from, frame, hub) {
      claimDevice(from, frame, hub);
      deliverWaiting(from, hub);
    },
  },
  routes: resetRoutes,
  features: { secretChats: true, secretText: true, secretV2: true },
  greet(client, hello) {
    const line = lineOf(client);
    line.v2 = hello.secretV2 === true;
    return { secretNonce: line.nonce };
  },
  welcome(client, hub) {
    const { pendingReset } = secretsOf(client.account);
    if (!pendingReset) return;
    const { resetId, landsAt } = pendingReset;
    const notice = { kind: 'reset-requested', resetId, landsAt };
    tell(client, { type: 'secret-notice', notice, at: hub.world.now() }, hub);
  },
  farewell: stopWaiting,
  tick: (hub, _since, now) => landDueResets(hub, now),
};
