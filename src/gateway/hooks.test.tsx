import { StrictMode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { useStore } from '../state/hooks/useStore';
import type { GatewayAdapter } from './contracts';
import { createGatewaySyncs } from './gatewaySyncs';
import { useGatewayChannel, useGatewayConnection, useHub } from './hooks';
import { createHub } from './hub';

afterEach(() => vi.unstubAllGlobals());

class ServerSocket {
  static readonly opened: ServerSocket[] = [];
  readyState = 1;
  onmessage = (_: { data: string }) => {};
  constructor() {
    ServerSocket.opened.push(this);
  }
  send() {}
  close() {
    this.readyState = 3;
  }
}

const adapter: GatewayAdapter = { getSessionToken: async () => null, platform: 'web', stunServers: [] };
const onAuth = () => {};

function Status({ authEpoch }: { authEpoch: number }) {
  const channel = useGatewayChannel();
  const hub = useHub(() => createHub(createGatewaySyncs(channel).syncs));
  const friends = useStore(hub, ({ friends }) => friends.friends);
  const { authed } = useGatewayConnection({
    channel,
    serverUrl: 'ws://s',
    authEpoch,
    adapter,
    syncs: hub,
    onAuth,
  });
  return <p>{authed ? `signed in with ${friends.length} friends` : 'waiting'}</p>;
}

test('a screen follows the one living connection through remounts and new accounts', async () => {
  vi.stubGlobal('WebSocket', ServerSocket);
  const living = () => ServerSocket.opened.filter(({ readyState }) => readyState === 1);
  const page = (authEpoch: number) => (
    <StrictMode>
      <Status authEpoch={authEpoch} />
    </StrictMode>
  );
  const screen = await render(page(1));
  expect(living().length).toBe(1);
  living()[0]?.onmessage({ data: '{"type":"auth-ok","self":{"id":"me"}}' });
  living()[0]?.onmessage({
    data: '{"type":"friend-list","friends":[{"userId":"ann"}],"incoming":[],"outgoing":[]}',
  });
  await expect.element(screen.getByText('signed in with 1 friends')).toBeVisible();
  await screen.rerender(page(2));
  await expect.element(screen.getByText('waiting')).toBeVisible();
  expect(living().length).toBe(1);
  await screen.unmount();
  expect(living().length).toBe(0);
});
