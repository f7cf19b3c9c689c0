// A phone that the server reaches while its app is closed. The browsers of these tests have no push service and show
// nobody their notifications, so both are played here.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserContext, Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import type { Client } from '../practice-server/hub';
import { pushMessagesIn } from '../practice-server/people/pushMessages';
import type { Flow, PhoneOptions } from './flow';
import { setHidden } from './steps';

/** A notification as the person sees it. */
interface Notice {
  readonly tag: string;
  readonly text: string;
  readonly buttons: readonly string[];
  /** Whether it came without a sound. */
  readonly silent: boolean;
}

/** What the app does outside its pages. */
interface Report {
  readonly shown?: Notice;
  /** The tag of a notification that the app has removed. */
  readonly removed?: string;
  /** The address of a window that opens after a tap. */
  readonly opened?: string;
}

/** What the person does outside the app's pages; its service worker is told. */
interface Deed {
  readonly hides: true;
  readonly taps: { readonly tag: string; readonly button: string };
  /** The tag of a notification. */
  readonly swipes: string;
}

/** Runs before the app in its pages, and each time its service worker starts. */
function playSystem() {
  const channel = new BroadcastChannel('phone');
  const report = (what: Report) => channel.postMessage(what);
  const { prototype } = ServiceWorkerRegistration;
  const show = prototype.showNotification;
  prototype.showNotification = async function (title, options) {
    await show.call(this, title, options);
    const { tag, body, actions, silent } = options as Required<NotificationOptions> & {
      readonly actions: readonly { readonly title: string }[];
    };
    const buttons = actions.map((action) => action.title);
    report({ shown: { tag, text: `${title}: ${body}`, buttons, silent: silent === true } });
  };
  const { close } = Notification.prototype;
  Notification.prototype.close = function () {
    close.call(this);
    report({ removed: this.tag });
  };
  // The browser lets only a real tap open a window or bring one to the front.
  const { Clients, WindowClient } = globalThis as unknown as Record<string, { readonly prototype: object }>;
  if (!Clients || !WindowClient) return;
  Object.assign(Clients.prototype, { openWindow: async (opened: string) => report({ opened }) });
  Object.assign(WindowClient.prototype, { focus: async () => {} });
  // The pages of these tests are always in front.
  let isAppHidden = false;
  Object.defineProperty(WindowClient.prototype, 'visibilityState', {
    get: () => (isAppHidden ? 'hidden' : 'visible'),
  });

  const scope = globalThis as unknown as {
    readonly registration: ServiceWorkerRegistration;
    readonly NotificationEvent: new (type: string, options: object) => Event;
  };
  const tap = async (tag: string, button: string) => {
    // The browser loses a notification whose list is read while it is being shown.
    const [notification] = await navigator.locks.request('rozerivu-notifications', () =>
      scope.registration.getNotifications({ tag }),
    );
    const { actions } = notification as unknown as { actions: { title: string; action: string }[] };
    const action = actions.find(({ title }) => title === button)?.action ?? '';
    dispatchEvent(new scope.NotificationEvent('notificationclick', { notification, action }));
  };
  const swipe = async (tag: string) => {
    for (const notification of await scope.registration.getNotifications({ tag })) notification.close();
  };
  addEventListener('message', ({ data }: MessageEvent<Partial<Deed>>) => {
    if (data?.hides) isAppHidden = true;
    if (data?.taps) void tap(data.taps.tag, data.taps.button);
    // Without a lock, which a frozen page may hold.
    if (data?.swipes) void swipe(data.swipes);
  });
}

/** Runs in the page before the app, and connects it with the played push service. */
function playPushService() {
  const { subscription } = globalThis as unknown as {
    subscription(change?: 'begin' | 'end'): Promise<string | null>;
  };
  const read = (endpoint: string | null) =>
    endpoint && {
      endpoint,
      getKey: () => new TextEncoder().encode(endpoint).buffer,
      unsubscribe: async () => !(await subscription('end')),
    };
  Object.assign(PushManager.prototype, {
    getSubscription: async () => read(await subscription()),
    async subscribe() {
      if (Notification.permission !== 'granted') throw new DOMException('Not allowed', 'NotAllowedError');
      return read(await subscription('begin'));
    },
  });
}

const ANYONE = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': '*',
  'Access-Control-Allow-Methods': '*',
};

/** The push service as one phone finds it. */
function createPushService() {
  let count = 0;
  let endpoint: string | null = null;
  /** The subscription behind each token. */
  const tokens = new Map<string, string | null>();
  return {
    isOnline: true,
    reaches: (token: string) => endpoint !== null && tokens.get(token) === endpoint,
    subscription(change?: 'begin' | 'end') {
      if (change === 'end') endpoint = null;
      if (change === 'begin') endpoint ??= `https://push.example.org/${++count}`;
      return endpoint;
    },
    answer(route: Route) {
      if (!this.isOnline) return route.abort('internetdisconnected');
      const request = route.request();
      const [, known = ''] = /\/registrations\/(.+)/.exec(request.url()) ?? [];
      const token = `push-token-${++count}`;
      if (request.method() === 'DELETE') tokens.delete(known);
      else if (request.url().endsWith('/registrations')) tokens.set(token, endpoint);
      const authToken = { token: 'a', expiresIn: '604800s' };
      const json = { fid: 'f'.repeat(22), refreshToken: 'r', authToken, token };
      return route.fulfill({ headers: ANYONE, json });
    },
  };
}

/**
 * Lets the service worker of this build report what it does. Changed only on its way to the browser, it would be replaced
 * by the real one when a page is closed while it looks for a newer worker.
 */
export function watchWorker(pagesDir: string): void {
  const path = join(pagesDir, 'worker.js');
  writeFileSync(path, `(${playSystem})();\n${readFileSync(path, 'utf8')}`);
}

/** Needs a build with `watchWorker`. */
export async function reachablePhone(flow: Flow, options: PhoneOptions) {
  const { world } = flow.server;
  const service = createPushService();
  /** The texts of all notifications that came with a sound. */
  const told: string[] = [];
  /** The notifications that the person sees now, by tag. */
  const shade = new Map<string, Notice>();
  let context!: BrowserContext;
  let watch!: (page: Page) => void;

  const take = ({ shown, removed, opened }: Report) => {
    if (shown) {
      if (!shown.silent) told.push(shown.text);
      shade.set(shown.tag, shown);
    }
    if (removed !== undefined) shade.delete(removed);
    if (opened) void openWindow(opened);
  };
  const openWindow = async (address: string) => {
    const page = await context.newPage();
    watch(page);
    await page.goto(address);
  };

  let beside!: Page;
  const first = await flow.phone({
    ...options,
    async prepare(...made) {
      [context, watch] = made;
      await context.exposeFunction('subscription', service.subscription);
      await context.addInitScript(playSystem);
      await context.addInitScript(playPushService);
      await context.route('https://*.googleapis.com/**', (route) => service.answer(route));

      // Hears what the app does, also while all its own pages are closed.
      beside = await context.newPage();
      await beside.exposeFunction('take', take);
      await beside.route('**/beside', (route) => route.fulfill({ contentType: 'text/html', body: '' }));
      await beside.goto(`${flow.address}/beside`);
      await beside.evaluate(() => {
        const { take } = globalThis as unknown as { take(report: Report): void };
        new BroadcastChannel('phone').onmessage = ({ data }) => take(data);
      });
    },
  });

  // The browser's developer tools deliver push messages, also while no page of the app is open.
  const tools = await context.newCDPSession(beside);
  let registrationId = '';
  tools.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
    registrationId = registrations.find(({ isDeleted }) => !isDeleted)?.registrationId ?? registrationId;
  });
  await tools.send('ServiceWorker.enable');
  const deliver = async () => {
    if (!service.isOnline || !registrationId) return;
    for (const { token, data } of pushMessagesIn(world).splice(0)) {
      if (!service.reaches(token)) continue;
      const message = { from: '2', fcmMessageId: 'm', data };
      const target = { origin: flow.address, registrationId };
      await tools.send('ServiceWorker.deliverPushMessage', { ...target, data: JSON.stringify(message) });
    }
  };
  // It fails only once the browser is being closed.
  const delivering = setInterval(() => deliver().catch(() => clearInterval(delivering)), 50);
  context.on('close', () => clearInterval(delivering));

  const tellWorker = (deed: Partial<Deed>) =>
    beside.evaluate(async (deed) => (await navigator.serviceWorker.ready).active?.postMessage(deed), deed);
  const pages = () => context.pages().filter((page) => page !== beside);
  return {
    first,
    told,
    shade,
    /** The texts of the notifications in `shade`. */
    seen: () => Array.from(shade.values(), ({ text }) => text),
    service,
    context,
    /** Closes the app; its service worker ends, too, as it does soon on a phone. */
    async close() {
      for (const page of pages()) await page.close();
      await tools.send('ServiceWorker.stopAllWorkers');
      // Until the server knows, it sends everything to the page.
      const isInUse = ({ session }: Client) => !!session.push && service.reaches(session.push.token);
      await expect.poll(() => [...flow.server.hub.clients].some(isInUse)).toBe(false);
    },
    /** Switches to another app. */
    async hide(page: Page) {
      await tellWorker({ hides: true });
      await setHidden(page, true);
    },
    /** Stops all that runs in a page, as the system does with one that stays hidden. Returns what lets it go on. */
    async freeze(page: Page) {
      const stopped = await context.newCDPSession(page);
      await stopped.send('Debugger.enable');
      await stopped.send('Debugger.pause');
      return () => stopped.send('Debugger.disable');
    },
    /** Shows a notification as the browser does by itself. */
    async noticeOfBrowser(body: string) {
      await beside.evaluate(async (body) => {
        const registration = await navigator.serviceWorker.ready;
        const options = { tag: 'browser', body, silent: true, actions: [] };
        await registration.showNotification('127.0.0.1', options);
      }, body);
      await expect.poll(() => shade.has('browser')).toBe(true);
    },
    /** Swipes a notification away. */
    async swipe(text: string): Promise<void> {
      const { tag } = [...shade.values()].find((one) => one.text === text)!;
      await tellWorker({ swipes: tag });
      await expect.poll(() => shade.has(tag)).toBe(false);
    },
    /** Taps a notification or one of its buttons. */
    async tap(text: string, button = ''): Promise<void> {
      const { tag } = [...shade.values()].find((one) => one.text === text)!;
      await tellWorker({ taps: { tag, button } });
    },
    /** The app's window, also one that a tap is about to open. */
    async page(): Promise<Page> {
      return pages().at(-1) ?? context.waitForEvent('page');
    },
  };
}
