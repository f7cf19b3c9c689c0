import { cancelMessageNotifications } from '../account/notices/notifications';
import type { GatewayConnectionEngine } from '../gateway/line/connection';
import type { AppState } from '../platform/appState';
import type { Readable } from '../state/store';
import type { MobileGateway } from './mobileGateway';

/** What is done each time the app comes to the front or leaves it; gives the function that ends this. */
export function followForeground(
  appState: AppState,
  gateway: Pick<MobileGateway, 'people'>,
  connection: Pick<GatewayConnectionEngine, 'api'>,
  /** Whether the app goes on for its transfers when it isn't in front. */
  keepAlive: Readable<boolean>,
): () => void {
  // What the person sees in the app needs no notification beside it.
  if (appState.current() === 'active') void cancelMessageNotifications();
  const leave = () => gateway.people.setPresence('background', undefined, keepAlive.get());
  const stopWatching = keepAlive.subscribe(() => {
    if (appState.current() === 'background') leave();
  });
  const stopFollowing = appState.onChange((phase) => {
    if (phase === 'background') leave();
    if (phase !== 'active') return;
    gateway.people.setPresence('online');
    connection.api.verifyLiveness();
    void cancelMessageNotifications();
  });
  return () => {
    stopWatching();
    stopFollowing();
  };
}
