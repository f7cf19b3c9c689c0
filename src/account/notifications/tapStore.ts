// Remembers which notification was tapped until somebody can act on it: a tap may come before there is a
// screen, or before it is known who is signed in.
import { type Clock, systemClock } from '../../platform/clock';
import { createListeners } from '../../platform/listeners';
import {
  type NotificationPress,
  type Notifications,
  notifications,
} from '../../platform/notifications/notifications';
import { type NotificationTag, type ParsedNotificationTag, parseNotificationTag } from './notificationTags';

type TapIntent = 'approve' | 'decline';

interface NotificationTap {
  readonly tag: NotificationTag;
  /** The button pressed in a notification that asks for a decision. */
  readonly intent?: TapIntent;
}

/** Some systems report a press twice, or a plain tap after the press of a button. */
const REPEAT_MS = 5000;

const deepLinkTargetOf = (tag: string | null | undefined): ParsedNotificationTag | null =>
  tag ? parseNotificationTag(tag) : null;

const tapIntentOf = (pressActionId: string | undefined): TapIntent | undefined =>
  pressActionId === 'approve' || pressActionId === 'decline' ? pressActionId : undefined;

export function createTapStore(clock: Pick<Clock, 'now'>) {
  let pending: NotificationTap | null = null;
  let decision: (NotificationTap & { readonly at: number }) | null = null;
  const listeners = createListeners<void>();

  const takeNotificationTapWithIntent = (): NotificationTap | null => {
    const tap = pending;
    pending = null;
    return tap;
  };

  return {
    /** Ignores the fixed ids of general notifications: a tap on these only opens the app. */
    rememberNotificationTap(id: string | undefined, pressActionId?: string, at = clock.now()): void {
      if (!id || !deepLinkTargetOf(id)) return;
      const intent = id.startsWith('time:') ? tapIntentOf(pressActionId) : undefined;
      const decided = decision?.tag === id && at - decision.at < REPEAT_MS ? decision.intent : undefined;
      if (decided && (!intent || intent === decided)) return;
      if (intent) decision = { tag: id, intent, at };
      pending = { tag: id, ...(intent && { intent }) };
      listeners.call();
    },
    takeNotificationTap: (): NotificationTag | null => takeNotificationTapWithIntent()?.tag ?? null,
    takeNotificationTapWithIntent,
    onNotificationTap: (listener: () => void): (() => void) => listeners.add(listener),
  };
}

export type TapStore = ReturnType<typeof createTapStore>;

export function createTapHandlers(system: Notifications, store: Pick<TapStore, 'rememberNotificationTap'>) {
  const take = ({ id, pressActionId }: NotificationPress) => {
    store.rememberNotificationTap(id, pressActionId);
    // The system itself takes a notification away only when its body was tapped.
    if (pressActionId !== 'default') system.cancel(id).catch(() => {});
  };

  return {
    /** To be called when the process starts, before any screen. */
    registerNotificationTapHandlers(): void {
      system.onBackgroundEvent(take);
      const launch = system.initial();
      if (launch) take(launch);
    },
    subscribeForegroundTaps: (): (() => void) => system.onForegroundEvent(take),
  };
}

const store = createTapStore(systemClock);

export const {
  rememberNotificationTap,
  takeNotificationTap,
  takeNotificationTapWithIntent,
  onNotificationTap,
} = store;
export const { registerNotificationTapHandlers, subscribeForegroundTaps } = createTapHandlers(
  notifications,
  store,
);
