// The app's real phone, with a socket whose server side the test plays.
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { expect } from 'vitest';
import { render } from 'vitest-browser-react';
import type { ServerFeatures } from '../../../../gateway/contracts';
import { startTestPhone, type TestFrame } from '../../../../phone/doubles/phone';
import type { MobileGateway } from '../../../../phone/mobileGateway';
import { systemClock } from '../../../../platform/clock';
import { AlertHost } from '../../../overlays/AlertHost';

const ALL_FEATURES: ServerFeatures = {
  aiDms: true,
  aiReach: true,
  aiSettings: true,
  callbackRequests: true,
  chatSendNonce: true,
  forwarding: true,
  jumpToMessage: true,
  longMessages: true,
};

type Draw = (gateway: MobileGateway) => ReactNode;

/** Renders a screen for the signed-in person "me". */
export async function openPhone(draw: Draw, features: ServerFeatures = ALL_FEATURES) {
  const { phone, signIn, sockets, deliver, take } = await startTestPhone({ hosts: { clock: systemClock } });
  await signIn(features);
  const page = (next: Draw) => (
    <View style={{ height: 915, width: 412 }}>
      {next(phone.gateway)}
      <AlertHost />
    </View>
  );
  const view = await render(page(draw));
  return {
    notices: phone.notices,
    deliver: (...frames: readonly TestFrame[]) => deliver(...frames),
    take,
    loseLine: () => sockets.last().drop(),
    /** Waits until the phone connects again, and lets it in. */
    async regainLine() {
      await expect.poll(() => sockets.last().readyState).toBe('connecting');
      await signIn(features);
    },
    redraw: (next: Draw) => view.rerender(page(next)),
  };
}
