import { cancelMessageNotifications } from '../account/notifications/notificationDisplay';
import type { GatewayConnectionEngine } from '../gateway/line/connection';
import type { AppState } from '../platform/appState';
import type { Readable } from '../state/store';
import type { MobileGateway } from './mobileGateway';

/**
 * Tells the server whenever the app comes to the front or leaves it. In front, it also checks the connection and
 * removes message notifications. Returns the function that ends it.
 */
export function followForeground(
  appState: AppState,
  gateway: Pick<MobileGateway, 'people'>,
  connection: Pick<GatewayConnectionEngine, 'api'>,
  /** Whether the app goes on in the background for its transfers. */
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
    connection.api.networkReturned();
    void cancelMessageNotifications();
  });
  return () => {
    stopWatching();
    stopFollowing();
  };
}
