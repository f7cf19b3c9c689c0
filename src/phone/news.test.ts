// A hidden page and its service worker hear of each message in ways of their own: in any order, minutes apart, twice, or
// not at all.
import { expect, test } from 'vitest';
import { createNotificationDisplay } from '../account/notices/notifications';
import type { KnownTag } from '../account/notices/notificationTags';
import { createFakeClock } from '../platform/doubles/clock';
import { pick, seededDice } from '../platform/doubles/dice';
import { createFakeNotifications } from '../platform/doubles/notifications';
import type { Notifications } from '../platform/notifications';
import { createNews } from './news';

const TAGS: readonly KnownTag[] = ['sdm:ann', 'dm:ben'];
/** The same words need no second notification for so long while the first one stands there. */
const SAME_WORDS_MS = 30_000;
/** What follows at once is told of together, with one sound. */
const AT_ONCE_MS = 5000;

interface Message {
  readonly tag: KnownTag;
  readonly body: string;
  readonly sentAt: number;
  isTold: boolean;
  sounds: number;
  /** How often its push message came when the app could no longer know that it was told. */
  latePushes: number;
}

/** What goes wrong in a random hour of a phone. */
async function live(seed: number): Promise<string[]> {
  const roll = seededDice(seed);
  const clock = createFakeClock();
  const system = createFakeNotifications();
  const start = clock.now();
  /** By how much the server's clock is ahead of the phone's. */
  const ahead = pick(roll, [0, 4000]);
  const faults: string[] = [];
  const messages: Message[] = [];
  const shownAt = new Map<string, number>();
  const soundedAt = new Map<string, number>();

  const fault = (what: string, { tag, body, sentAt }: Message) =>
    faults.push(`${seed}: ${what}: ${tag} "${body}" of ${sentAt - start}, at ${clock.now() - start}`);
  const isRecent = (times: ReadonlyMap<string, number>, tag: string, ms: number) =>
    clock.now() - (times.get(tag) ?? 0) < ms;
  /** Whether the notification that stands there says the same. */
  const stands = ({ tag, body }: Message) => {
    const { standsFor = [] } = system.shown.get(tag) ?? {};
    return isRecent(shownAt, tag, SAME_WORDS_MS) && standsFor.some((text) => text.endsWith(`\n${body}`));
  };
  const expectTold = (message: Message) => {
    message.isTold ||= stands(message);
    if (isHidden && !message.isTold) fault('never told', message);
  };

  /** The notifications as somebody finds them who has heard of these messages. */
  const watched = (real: Notifications, heard: readonly Message[]): Notifications => ({
    ...real,
    async display(content, revise) {
      if (!(await real.display(content, revise))) return false;
      const { id, body, silent } = system.told.at(-1)!;
      shownAt.set(id, clock.now());
      for (const message of messages) if (message.tag === id) message.isTold = true;
      if (silent) return true;
      const message = heard.findLast((one) => one.tag === id && one.body === body)!;
      message.sounds++;
      if (message.sounds > 1 + message.latePushes) fault('told twice', message);
      if (isRecent(soundedAt, id, AT_ONCE_MS)) fault('two sounds at once', message);
      soundedAt.set(id, clock.now());
      return true;
    },
  });

  let isHidden = false;
  let hasLine = true;
  /** The server sends push messages only while it takes the app for hidden or closed. */
  let sendsPushes = false;
  let missed: Message[] = [];

  const appState = { current: () => (isHidden ? 'background' : 'active') };
  const parts: object = { clock, appState, notices: {}, mutes: {} };
  const news = createNews(parts as Parameters<typeof createNews>[0]);

  function openPage() {
    let isFrozen = false;
    let waiting: (() => void)[] = [];
    const run = (work: () => void) => {
      if (isFrozen) waiting.push(work);
      else work();
    };
    const heard: Message[] = [];
    const ofPage: Notifications = {
      ...watched(system, heard),
      onShownByWorker: (listener) => system.onShownByWorker((shown) => run(() => listener(shown))),
    };
    const setTimer = (ms: number, fn: () => void) => {
      let isStopped = false;
      clock.setTimer(ms, () => run(() => isStopped || fn()));
      return () => {
        isStopped = true;
      };
    };
    const display = createNotificationDisplay(ofPage, { ...clock, setTimer });
    return {
      isAwake: () => !isFrozen,
      comeToFront: () => display.cancelMessageNotifications(),
      freeze() {
        isFrozen = true;
      },
      wake() {
        isFrozen = false;
        for (const work of waiting.splice(0)) work();
      },
      end() {
        isFrozen = true;
        waiting = [];
      },
      hear: (message: Message, isNews = true) =>
        run(() => {
          if (!isHidden) return;
          const { tag, body, sentAt } = message;
          heard.push(message);
          if (isNews)
            display.scheduleMessageNotification(tag, { title: 'Title', body, sentAt: sentAt + ahead });
          const check = () => {
            if (heard.findLast((one) => one.tag === tag) === message) expectTold(message);
          };
          setTimer(1600, () => clock.setTimer(10, check));
        }),
    };
  }
  let page: ReturnType<typeof openPage> | null = openPage();

  const takePush = async (message: Message) => {
    if (!isHidden) return;
    if (message.isTold && !stands(message)) message.latePushes++;
    const worker = createNotificationDisplay(watched(system.inWorker(), [message]), clock);
    await worker.displayMessageNotification(message.tag, 'Title', message.body);
    expectTold(message);
  };

  const deeds = {
    send() {
      const tag = pick(roll, TAGS);
      const body = pick(roll, ['Secret message', 'ok', `text ${messages.length}`]);
      const isTold = !isHidden || isRecent(shownAt, tag, AT_ONCE_MS);
      const message = { tag, body, sentAt: clock.now(), isTold, sounds: 0, latePushes: 0 };
      messages.push(message);
      if (hasLine && page) page.hear(message);
      else missed.push(message);
      if (!sendsPushes) return;
      const delays = pick(roll, [[300], [300], [800], [1400], [4000], [300, 2000], [90_000], []]);
      for (const delay of delays) clock.setTimer(delay, () => void takePush(message));
    },
    hide() {
      isHidden = true;
      if (hasLine) sendsPushes = true;
    },
    async open() {
      page ??= openPage();
      isHidden = false;
      const cleared = page.comeToFront();
      page.wake();
      deeds.connect();
      sendsPushes = false;
      for (const message of messages) message.isTold = true;
      await cleared;
      soundedAt.clear();
    },
    breakLine() {
      hasLine = false;
      // The server notices it after a while.
      clock.setTimer(30_000, () => {
        if (!hasLine) sendsPushes = true;
      });
    },
    connect() {
      if (hasLine || !page?.isAwake()) return;
      hasLine = true;
      sendsPushes = isHidden;
      for (const tag of TAGS) {
        const last = missed.findLast((one) => one.tag === tag);
        if (last) page.hear(last, news.hearsOfMissed());
      }
      missed = [];
    },
    freeze() {
      if (isHidden) page?.freeze();
    },
    wake: () => page?.wake(),
    kill() {
      if (!isHidden) return;
      page?.end();
      page = null;
      hasLine = false;
      sendsPushes = true;
    },
    swipe() {
      const tag = pick(roll, TAGS);
      system.shown.delete(tag);
      soundedAt.delete(tag);
    },
  };
  const { send, hide, connect, swipe } = deeds;
  const often = [send, send, send, hide, connect, swipe, ...Object.values(deeds)];
  for (let step = 0; step < 40; step++) {
    await pick(roll, often)();
    await clock.advance(pick(roll, [100, 500, 2000, 10_000, 60_000]));
  }
  return faults;
}

test('each message is told while nobody has the app in front of them, once, and a burst with one sound', async () => {
  const faults: string[] = [];
  for (let seed = 1; seed <= 500; seed++) faults.push(...(await live(seed)));
  expect(faults).toEqual([]);
});
