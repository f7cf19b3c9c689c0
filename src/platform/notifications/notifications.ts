import { createListeners } from '../listeners';
import { withLock } from '../locks';
import { NotAvailable } from '../notAvailable';
import { workerRegistration } from '../serviceWorker/registration';
import { tellPages } from '../serviceWorker/workerScope';
import { restart } from '../startup/restart';
import { askToLast } from '../storage/secureStore';

type NotificationPermissionState = 'granted' | 'denied' | 'unasked' | 'unavailable';

export interface NotificationPress {
  id: string;
  /** "default" for the notification itself, else the button's id. */
  pressActionId: string;
}

export interface ShownNotification {
  id: string;
  channelId: string;
  /** Escaped as HTML, like the body: the phone's system reads mark-up there. */
  title: string;
  body: string;
  /** When it was put up. */
  at?: number | undefined;
  /** The texts of all that it tells of: also of older messages, and from before an edit. */
  standsFor?: readonly string[];
  /** The call that it tells of. */
  callTag?: string | undefined;
  /** Adds the button "Decline", which posts this instead of opening the app. */
  decline?: { readonly url: string; readonly body: object } | undefined;
}

export interface NotificationContent extends ShownNotification {
  actions?: readonly { title: string; pressActionId: string }[];
  /** Stays until it is cancelled. */
  ongoing?: boolean;
  /** Comes without a sound. */
  silent?: boolean;
}

export interface Notifications {
  permission(): NotificationPermissionState;
  /** Asks the person, if that is still open. */
  requestPermission(): Promise<NotificationPermissionState>;
  /** Calls the listener each time the person allows notifications. */
  onAllowed(listener: () => void): () => void;
  createChannel(channel: { id: string; name: string }): Promise<void>;
  deleteChannel(id: string): Promise<void>;
  /**
   * Takes the place of one with the same id. `revise` is given that one, if there is any, and returns what changes because
   * of it, or null to leave it as it is: then this resolves to false. Rejects without permission.
   */
  display(
    content: NotificationContent,
    revise?: (shown: ShownNotification | undefined) => Partial<NotificationContent> | null,
  ): Promise<boolean>;
  displayed(): Promise<ShownNotification[]>;
  /** Tells a hidden page what the service worker shows; a frozen one hears of it when it wakes. */
  onShownByWorker(listener: (shown: ShownNotification) => void): void;
  cancel(id: string): Promise<void>;
  onForegroundEvent(listener: (press: NotificationPress) => void): () => void;
  /** Hears what no foreground listener does. */
  onBackgroundEvent(handler: (press: NotificationPress) => void): void;
  /** The press that opened the app, told once. */
  initial(): NotificationPress | null;
}

/** The id for a ringing call, whether a page or the service worker tells of it. */
export const RINGING = 'ringing';

/** The browser draws the text as it stands. The ampersand comes last, or "&amp;lt;" would end as "<". */
export const unescapeHtml = (text: string): string =>
  text.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&');

/** Chromium loses a notification if their list is read while it is being shown: a tap on it would do nothing. */
const alone = <T>(work: () => Promise<T>): Promise<T> => withLock('rozerivu-notifications', work);

const BASE = import.meta.env.BASE_URL;
const HASH = '#notification=';

/** Starts the app anew, as if this press had opened it. */
export function restartFor(press: NotificationPress): void {
  const { id, pressActionId } = press;
  history.replaceState(history.state, '', HASH + encodeURIComponent(JSON.stringify({ id, pressActionId })));
  restart.now();
}

const foreground = createListeners<NotificationPress>();
let background: ((press: NotificationPress) => void) | null = null;

function report(press: NotificationPress) {
  if (foreground.size > 0) foreground.call(press);
  else background?.(press);
}

let listening = false;
function listenToWorker() {
  if (listening || typeof navigator === 'undefined' || !navigator.serviceWorker) return;
  listening = true;
  navigator.serviceWorker.addEventListener('message', ({ data }) => {
    if (data?.notificationPress) report(data.notificationPress);
  });
  navigator.serviceWorker.startMessages();
}

// Notifications shown without a worker, by id. They live as long as the page does.
const ofPage = new Map<string, Notification>();

function optionsOf(content: NotificationContent) {
  const { id, body, decline, ongoing = false, silent = false } = content;
  const { actions = decline ? [{ title: 'Decline', pressActionId: 'decline' }] : [] } = content;
  return {
    body: unescapeHtml(body),
    icon: `${BASE}icons/icon-192.png`,
    badge: `${BASE}icons/badge-96.png`,
    tag: id,
    renotify: !silent,
    silent,
    requireInteraction: ongoing,
    actions: actions.map((action) => ({ action: action.pressActionId, title: action.title })),
    data: { ...content, page: location.origin + location.pathname, start: location.origin + BASE },
  };
}

function displayFromPage(content: NotificationContent) {
  const { id, title } = content;
  const { renotify: _, actions: __, ...options } = optionsOf(content);
  const notification = new Notification(unescapeHtml(title), options);
  const forget = () => {
    if (ofPage.get(id) === notification) ofPage.delete(id);
  };
  notification.onclose = forget;
  notification.onclick = () => {
    notification.close();
    forget();
    window.focus();
    report({ id, pressActionId: 'default' });
  };
  ofPage.set(id, notification);
}

const readPermission = (): NotificationPermissionState => {
  if (typeof Notification === 'undefined') return 'unavailable';
  return Notification.permission === 'default' ? 'unasked' : Notification.permission;
};

export const notifications: Notifications = {
  permission: readPermission,
  async requestPermission() {
    if (readPermission() === 'unasked') await Notification.requestPermission();
    // Chrome agrees for apps that may notify. What any other has stored, it takes away when the disk is full.
    if (readPermission() === 'granted') askToLast();
    return readPermission();
  },
  onAllowed(listener) {
    const following = new AbortController();
    const follow = () => {
      if (readPermission() === 'granted') listener();
    };
    navigator.permissions.query({ name: 'notifications' }).then(
      (status) => status.addEventListener('change', follow, { signal: following.signal }),
      () => {},
    );
    return () => following.abort();
  },
  // The browser has one channel for each site.
  createChannel: async () => {},
  deleteChannel: async () => {},
  async display(content, revise) {
    if (readPermission() !== 'granted') throw new NotAvailable('Showing notifications');
    // Half an emoji in its tag makes Chrome crash as the notification is removed, and so the app at each start.
    if (/\p{Cs}/u.test(content.id)) return false;
    const registration = await workerRegistration();
    return alone(async () => {
      const [shown = ofPage.get(content.id)] =
        (await registration?.getNotifications({ tag: content.id })) ?? [];
      const changes = revise?.(shown?.data);
      if (changes === null) return false;
      const revised = { ...content, ...changes };
      if (registration) await registration.showNotification(unescapeHtml(revised.title), optionsOf(revised));
      else displayFromPage(revised);
      await tellPages({ shownByWorker: revised });
      return true;
    });
  },
  async displayed() {
    if (readPermission() !== 'granted') return [];
    const registration = await workerRegistration();
    const shown = registration ? await alone(() => registration.getNotifications()) : [];
    return [...shown, ...ofPage.values()].map(({ data }) => data);
  },
  onShownByWorker(listener) {
    globalThis.navigator?.serviceWorker?.addEventListener('message', ({ data }) => {
      if (data?.shownByWorker) listener(data.shownByWorker);
    });
  },
  async cancel(id) {
    if (readPermission() !== 'granted') return;
    ofPage.get(id)?.close();
    ofPage.delete(id);
    const registration = await workerRegistration();
    await alone(async () => {
      for (const shown of (await registration?.getNotifications({ tag: id })) ?? []) shown.close();
    });
  },
  onForegroundEvent(listener) {
    listenToWorker();
    return foreground.add(listener);
  },
  onBackgroundEvent(handler) {
    listenToWorker();
    background = handler;
  },
  initial() {
    if (typeof location === 'undefined' || !location.hash.startsWith(HASH)) return null;
    const text = location.hash.slice(HASH.length);
    history.replaceState(history.state, '', location.pathname + location.search);
    try {
      // Anyone can write such an address, so it is read as what it is: a text.
      const { id, pressActionId } = JSON.parse(decodeURIComponent(text));
      return typeof id === 'string' && typeof pressActionId === 'string' ? { id, pressActionId } : null;
    } catch {
      return null;
    }
  },
};
