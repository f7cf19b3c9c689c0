import { cancelMessageNotifications } from '../account/notices/notifications';
import type { GatewayConnectionEngine } from '../gateway/line/connection';
import type { AppState } from '../platform/appState';
import type { MobileGateway } from './mobileGateway';

/** What is done each time the app comes to the front or leaves it; gives the function that ends this. */
export function followForeground(
  appState: AppState,
  gateway: Pick<MobileGateway, 'setPresence'>,
  connection: Pick<GatewayConnectionEngine, 'api'>,
): () => void {
  // What the person sees in the app needs no notification beside it.
  if (appState.current() === 'active') void cancelMessageNotifications();
  return appState.onChange((phase) => {
    if (phase === 'background') gateway.setPresence('background');
    if (phase !== 'active') return;
    gateway.setPresence('online');
    connection.api.verifyLiveness();
    void cancelMessageNotifications();
  });
}
