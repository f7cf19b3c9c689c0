import { StrictMode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { version } from '../vocabulary/config';
import { useGatewayValue } from './useGatewayValue';
import { type CallCallbacks, type MobileGatewayOptions, useMobileGateway } from './useMobileGateway';

class ServerSocket {
  static opened: ServerSocket[] = [];
  readyState = 1;
  readonly sent: { type: string }[] = [];
  onopen = () => {};
  onmessage = (_: { data: string }) => {};
  constructor(readonly url: string) {
    ServerSocket.opened.push(this);
  }
  send(text: string) {
    this.sent.push(JSON.parse(text));
  }
  close() {
    this.readyState = 3;
  }
  deliver(frame: object) {
    this.onmessage({ data: JSON.stringify(frame) });
  }
  /** The frames of one type, without it. */
  framesOf(wanted: string) {
    return this.sent.filter(({ type }) => type === wanted).map(({ type: _, ...fields }) => fields);
  }
}

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

async function setUp(extra: Partial<MobileGatewayOptions> = {}) {
  vi.stubGlobal('WebSocket', ServerSocket);
  ServerSocket.opened = [];
  const options: MobileGatewayOptions = {
    serverUrl: null,
    authEpoch: 0,
    getSessionToken: async (serverUrl) => `token of ${serverUrl}`,
    storeRotatedToken: async () => true,
    onAuth: () => {},
    ...extra,
  };
  const hook = await renderHook((props: MobileGatewayOptions = options) => useMobileGateway(props), {
    wrapper: StrictMode,
  });
  const moveTo = (serverUrl: string | null) => hook.rerender({ ...options, serverUrl });
  const signIn = async (url = 'ws://home') => {
    await moveTo(url);
    const socket = ServerSocket.opened.at(-1)!;
    socket.onopen();
    await expect.poll(() => socket.framesOf('hello')).toHaveLength(1);
    await hook.act(() => socket.deliver({ type: 'auth-ok', self: { id: 'me' }, sessionId: 's' }));
    return socket;
  };
  return { hook, moveTo, signIn };
}

test('each server is told its own token, and none is told anything before the session is read', async () => {
  const { hook, moveTo, signIn } = await setUp();
  expect(ServerSocket.opened).toEqual([]);
  const socket = await signIn('ws://home');
  expect(socket.framesOf('hello')).toMatchObject([
    {
      sessionToken: 'token of ws://home',
      platform: 'android',
      presence: 'online',
      appVersion: `${version}-android`,
      mediaKinds: ['image', 'file', 'video', 'direct'],
      rotateTokens: true,
      longText: true,
    },
  ]);
  expect(hook.result.current).toMatchObject({ authed: true, authEpoch: 0 });
  const next = await signIn('ws://other');
  expect(next.framesOf('hello')).toMatchObject([{ sessionToken: 'token of ws://other' }]);
  expect(socket.readyState).toBe(3);
  await moveTo(null);
  expect([next.readyState, hook.result.current.authed]).toEqual([3, false]);
});

test('a renewed token is confirmed only when it was kept for the server that sent it', async () => {
  const storeRotatedToken = vi.fn(async (token: string) => token === 'kept');
  const { signIn } = await setUp({ storeRotatedToken });
  const socket = await signIn();
  socket.deliver({ type: 'session-token', token: 'lost' });
  await expect.poll(() => storeRotatedToken).toHaveBeenLastCalledWith('lost', 'ws://home');
  expect(socket.framesOf('session-token-ack')).toEqual([]);
  socket.deliver({ type: 'session-token', token: 'kept' });
  await expect.poll(() => socket.framesOf('session-token-ack')).toHaveLength(1);
});

test('a screen reads the account live, and the root does not draw for it', async () => {
  const { hook, signIn } = await setUp();
  const socket = await signIn();
  const gateway = hook.result.current;
  const names = await renderHook(() =>
    useGatewayValue(gateway, ({ friends }) => friends)
      .map((friend) => friend.displayName)
      .join(),
  );
  await names.act(() =>
    socket.deliver({ type: 'friend-list', friends: [friend('ann')], incoming: [], outgoing: [] }),
  );
  expect(names.result.current).toBe('ANN');
  expect(hook.result.current).toBe(gateway);
  gateway.sendDm('ann', 'Hi');
  expect(socket.framesOf('dm-send')).toMatchObject([{ toUserId: 'ann', body: 'Hi' }]);
});

const friend = (userId: string) => ({ userId, displayName: userId.toUpperCase(), status: 'online' });

test('news reach their listeners: the newest ones, and only what is news', async () => {
  const heard = vi.fn();
  const callCallbacksRef: { current: CallCallbacks } = { current: {} };
  const { signIn } = await setUp({
    callCallbacksRef,
    onConversationReadElsewhere: (tag) => heard('read', tag),
    onAiRequest: (...request) => heard('ai', ...request),
  });
  const socket = await signIn();
  callCallbacksRef.current = { onCallDeclined: (...event) => heard('declined', ...event) };
  const asking = (requestedAt: number) => ({
    type: 'ai-permissions',
    permissions: [{ fromUserId: 'ann', state: 'pending', requestedAt, held: 2 }],
  });
  socket.deliver({ type: 'friend-list', friends: [friend('ann')], incoming: [], outgoing: [] });
  socket.deliver(asking(1));
  expect(heard).not.toHaveBeenCalled();
  socket.deliver(asking(2));
  socket.deliver({ type: 'read-elsewhere', kind: 'dm', id: 'ann', upToTs: 5, unread: 0, mentionUnread: 0 });
  socket.deliver({ type: 'call-declined', byUserId: 'ann', roomId: 'r' });
  expect(heard.mock.calls).toEqual([
    ['ai', 'ann', 'ANN', 2],
    ['read', 'dm:ann'],
    ['declined', 'ann', 'r'],
  ]);
});

test('the server knows whether the app is in sight, and whether a transfer keeps it awake', async () => {
  let keepsAlive = true;
  let changed = () => {};
  const transfers = {
    start: vi.fn(),
    keepsAlive: () => keepsAlive,
    subscribe: (listener: () => void) => {
      changed = listener;
      return () => {};
    },
  };
  const { signIn } = await setUp({ hosts: { transfers } });
  const socket = await signIn();
  const turn = (state: DocumentVisibilityState) => {
    vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state);
    document.dispatchEvent(new Event('visibilitychange'));
  };
  changed();
  turn('hidden');
  keepsAlive = false;
  changed();
  turn('visible');
  expect(socket.framesOf('set-presence')).toEqual([
    { status: 'background', transfers: true },
    { status: 'background' },
    { status: 'online' },
  ]);
  expect(transfers.start).toHaveBeenCalled();
});

test('a push token is registered with what there is of it', async () => {
  const { hook, signIn } = await setUp();
  const socket = await signIn();
  expect(hook.result.current.registerPushToken('t', undefined, 'key')).toBe(true);
  hook.result.current.unregisterPushToken('t');
  expect(socket.framesOf('push-register')).toEqual([{ token: 't', platform: 'android', notifKey: 'key' }]);
  expect(socket.framesOf('push-unregister')).toEqual([{ token: 't' }]);
});
