// The phone's own gateway, as the root screen makes it, over a socket whose server the test plays.
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { ServerFeatures } from '../../../../gateway/contracts';
import type { MobileGateway } from '../../../../phone/mobileGateway';
import { useMobileGateway } from '../../../../phone/useMobileGateway';
import { AlertHost } from '../../../overlays/AlertHost';

/** A busy machine may need it; a fast one never waits. */
const PATIENCE = { timeout: 15_000 };

type Frame = { readonly type: string } & Readonly<Record<string, unknown>>;

/**
 * Takes the place of WebSocket without any network. The gateway makes the instance itself, so the
 * constructor leaves it in `last` for openPhone to pick up.
 */
class ServerSocket {
  static last: ServerSocket | null = null;
  /**
   * 1 is OPEN in the WebSocket API, so code that checks the state may send at once; close() sets
   * 3, CLOSED, and calls no handler.
   */
  readyState = 1;
  readonly sent: Frame[] = [];
  onopen = () => {};
  onmessage = (_: { data: string }) => {};
  onclose = () => {};
  constructor() {
    ServerSocket.last = this;
  }
  send(text: string) {
    // Frames are kept parsed, so tests compare fields and not JSON text.
    this.sent.push(JSON.parse(text));
  }
  close() {
    this.readyState = 3;
  }
}

/**
 * Used when a test names no features; pass another set to openPhone to see a screen with some of
 * them off.
 */
export const ALL_FEATURES: ServerFeatures = {
  aiDms: true,
  aiReach: true,
  aiSettings: true,
  callbackRequests: true,
  chatSendNonce: true,
  forwarding: true,
  jumpToMessage: true,
  longMessages: true,
};

const nothing = async () => null;
const accept = async () => true;
const ignore = () => {};

type Draw = (gateway: MobileGateway) => ReactNode;

function Phone({ draw }: { draw: Draw }) {
  const gateway = useMobileGateway({
    serverUrl: 'ws://practice',
    authEpoch: 0,
    getSessionToken: nothing,
    storeRotatedToken: accept,
    onAuth: ignore,
  });
  return (
    <View style={{ height: 915, width: 412 }}>
      {gateway.authed && draw(gateway)}
      <AlertHost />
    </View>
  );
}

/** Draws a screen of the signed-in person "me". */
export async function openPhone(draw: Draw, features: ServerFeatures = ALL_FEATURES) {
  // Has to come before the render, during which the gateway opens its socket.
  vi.stubGlobal('WebSocket', ServerSocket);
  const view = await render(<Phone draw={draw} />);
  const socket = ServerSocket.last!;
  const deliver = (...frames: readonly Frame[]) => {
    for (const frame of frames) socket.onmessage({ data: JSON.stringify(frame) });
  };
  // The order matters: open the socket, wait for the client's hello, then answer with auth-ok.
  // Phone draws the screen only once the gateway is authed.
  socket.onopen();
  await vi.waitFor(() => {
    if (!socket.sent.some(({ type }) => type === 'hello')) throw new Error('No hello yet');
  }, PATIENCE);
  deliver({ type: 'auth-ok', self: { id: 'me', displayName: 'Me' }, sessionId: 's', features });
  return {
    deliver,
    /** The frames of one type since the last look, without it. */
    take(wanted: string) {
      const found = socket.sent.filter(({ type }) => type === wanted);
      // Removes the frames found and leaves other types in their order, so a second take of the
      // same type returns only what was sent since.
      for (const frame of found) socket.sent.splice(socket.sent.indexOf(frame), 1);
      return found.map(({ type: _, ...fields }) => fields);
    },
    redraw: (next: Draw) => view.rerender(<Phone draw={next} />),
  };
}
