import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import type { PeerConnection } from '../../platform/network/webrtc';
import { VideoCodecPreference } from './codecPreference';
import { PeerLink } from './peerLink';

/** A link with a connection that the test controls, and a record of what the link sends. */
function createLink({ isPolite = false } = {}) {
  const clock = createFakeClock();
  const said: string[] = [];
  let renewals = 0;
  const connection = {
    connectionState: 'new',
    signalingState: 'stable',
    localDescription: null as object | null,
    remoteDescription: null,
    getTransceivers: () => [],
    createOffer: async () => ({ type: 'offer', sdp: 'ours' }),
    async setLocalDescription(description: object) {
      connection.localDescription = description;
      connection.signalingState = 'have-local-offer';
    },
    setIceServers: (servers: unknown) => said.push(`servers ${JSON.stringify(servers)}`),
    restartIce: () => said.push('restart'),
    close() {},
  };
  const link = new PeerLink(
    {
      peerId: 'ben',
      isPolite,
      getIceServers: () => [{ urls: `relay ${renewals++}` }],
      codecs: new VideoCodecPreference(),
      say: (type) => said.push(type),
    },
    { clock, connectPeer: () => connection as unknown as PeerConnection },
  );
  const become = (state: string) => {
    connection.connectionState = state;
    link.connection.onConnectionStateChange?.();
  };
  const since = async (ms = 0) => {
    await clock.advance(ms);
    return said.splice(0);
  };
  return { link, clock, become, since };
}

const RESTART = (renewal: number) => [`servers [{"urls":"relay ${renewal}"}]`, 'restart'];

test('an offer that leads to no connection is repeated three times, by one side only', async () => {
  const { since, link, clock } = createLink();
  link.connection.onNegotiationNeeded?.();
  expect(await since()).toEqual(['offer']);
  expect(await since(4999)).toEqual([]);
  for (let attempt = 0; attempt < 3; attempt++) expect(await since(5000)).toEqual(['offer']);
  expect(await since(60_000)).toEqual([]);
  expect(clock.pending).toBe(0);

  const polite = createLink({ isPolite: true });
  polite.link.connection.onNegotiationNeeded?.();
  expect(await polite.since(60_000)).toEqual([]);
  polite.link.close();
  expect(polite.clock.pending).toBe(0);
});

test('what stays connecting is negotiated anew, but not while a slow line may still get there', async () => {
  const { link, become, since } = createLink();
  link.connection.onNegotiationNeeded?.();
  await since();
  Object.assign(link.connection, { signalingState: 'stable' });
  await since(4000);
  become('connecting');
  expect(await since(19_999)).toEqual([]);
  expect(await since(1)).toEqual([...RESTART(1), 'offer']);
  become('connected');
  expect(await since(60_000)).toEqual([]);
});

test('a broken connection restarts ICE with fresh relay servers, after giving a short gap the time to close', async () => {
  const { become, since } = createLink();
  become('connected');
  become('disconnected');
  await since(5999);
  become('connected');
  expect(await since(60_000)).toEqual([]);
  become('disconnected');
  expect(await since(5999)).toEqual([]);
  expect(await since(1)).toEqual(RESTART(1));
  expect(await since(60_000)).toEqual([]);
  become('failed');
  expect(await since()).toEqual(RESTART(2));
});

test('media agreed on as receive-only are offered again, but not for ever', async () => {
  const { link, since } = createLink();
  let isUnsent = true;
  link.findUnsent = () => isUnsent;
  const agree = () => {
    Object.assign(link.connection, { signalingState: 'stable' });
    link.connection.onSignalingStateChange?.();
    return since();
  };
  const bursts = [await agree(), await agree(), await agree(), await agree()];
  expect(bursts).toEqual([['offer'], ['offer'], ['offer'], []]);
  await since(15_001);
  expect(await agree()).toEqual(['offer']);
  isUnsent = false;
  expect(await agree()).toEqual([]);
});
