import { createListeners } from '../listeners';
import type {
  NotificationContent,
  NotificationPress,
  Notifications,
  ShownNotification,
} from '../notifications/notifications';

export interface FakeNotifications extends Notifications {
  /** What stands on the screen, by id. */
  readonly shown: Map<string, NotificationContent>;
  /** Everything that was ever put up, oldest first. */
  readonly told: NotificationContent[];
  /** While set, every call fails. */
  broken: boolean;
  /** The same system as the service worker finds it. */
  inWorker(): Notifications;
  /** The press that opened the app. */
  launch: NotificationPress | null;
  /** The person presses one; without a button's id, the notification itself. */
  press(id: string, pressActionId?: string): void;
}

export function createFakeNotifications(): FakeNotifications {
  const foreground = createListeners<NotificationPress>();
  const shownByWorker = createListeners<ShownNotification>();
  let background: ((press: NotificationPress) => void) | null = null;
  const guard = async <T>(work: () => T) => {
    if (system.broken) throw new Error('The notification system is broken');
    return work();
  };
  const system: FakeNotifications = {
    inWorker() {
      const display: Notifications['display'] = async (content, revise) => {
        const isShown = await system.display(content, revise);
        if (isShown) shownByWorker.call(system.shown.get(content.id)!);
        return isShown;
      };
      return { ...system, display, onShownByWorker() {} };
    },
    shown: new Map(),
    told: [],
    broken: false,
    launch: null,
    permission: () => 'granted',
    requestPermission: async () => 'granted',
    onAllowed: () => () => {},
    createChannel: () => guard(() => {}),
    deleteChannel: () => guard(() => {}),
    display: (given, revise) =>
      guard(() => {
        const changes = revise?.(system.shown.get(given.id));
        if (changes === null) return false;
        const content = { ...given, ...changes };
        system.shown.set(content.id, content);
        system.told.push(content);
        return true;
      }),
    onShownByWorker: (listener) => void shownByWorker.add(listener),
    displayed: () => guard(() => [...system.shown.values()]),
    cancel: (id) => guard(() => void system.shown.delete(id)),
    onForegroundEvent: foreground.add,
    onBackgroundEvent(handler) {
      background = handler;
    },
    initial() {
      const { launch } = system;
      system.launch = null;
      return launch;
    },
    press(id, pressActionId = 'default') {
      if (foreground.size > 0) foreground.call({ id, pressActionId });
      else background?.({ id, pressActionId });
    },
  };
  return system;
}
