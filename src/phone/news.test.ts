// Plays a hidden phone with chance and a fake clock. Its page and its service worker hear of each message in ways of
// their own: in any order, minutes apart, twice, or not at all. The person has to hear each message once.
import { expect, test } from 'vitest';
import { createNotificationDisplay } from '../account/notifications/notificationDisplay';
import type { KnownTag } from '../account/notifications/notificationTags';
import { createFakeClock, type FakeClock } from '../platform/doubles/clock';
import { pick, seededDice } from '../platform/doubles/dice';
import { createFakeNotifications, type FakeNotifications } from '../platform/doubles/notifications';
import type { Notifications } from '../platform/notifications/notifications';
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
  /** Whether the person has heard of it, or needs no notification any more. */
  isTold: boolean;
  sounds: number;
  /** How often the phone heard of it when nothing on the screen said any more that it was told. */
  echoes: number;
}

/** What the person sees and hears, and what they may complain of. */
function createPerson(system: FakeNotifications, clock: FakeClock) {
  const messages: Message[] = [];
  const complaints: string[] = [];
  const start = clock.now();
  /** When each notification was last put up, and when it last made a sound. */
  const [shownAt, soundedAt] = [new Map<string, number>(), new Map<string, number>()];

  const isRecent = (times: ReadonlyMap<string, number>, tag: string, ms: number) =>
    clock.now() - (times.get(tag) ?? 0) < ms;
  const complain = (what: string, { tag, body, sentAt }: Message) =>
    complaints.push(`${what}: ${tag} "${body}" of ${sentAt - start}, at ${clock.now() - start}`);
  const sees = ({ tag, body }: Message) => {
    const { standsFor = [] } = system.shown.get(tag) ?? {};
    return isRecent(shownAt, tag, SAME_WORDS_MS) && standsFor.some((text) => text.endsWith(`\n${body}`));
  };

  return {
    complaints,
    /** A friend writes to them. */
    newMessage(tag: KnownTag, body: string): Message {
      const isTold = isRecent(shownAt, tag, AT_ONCE_MS);
      const message = { tag, body, sentAt: clock.now(), isTold, sounds: 0, echoes: 0 };
      messages.push(message);
      return message;
    },
    /** To be called when the phone hears of a message late or once more. */
    noteEcho(message: Message) {
      if (message.isTold && !sees(message)) message.echoes++;
    },
    /** To be called when the phone has done all that it does for a message. */
    check(message: Message) {
      message.isTold ||= sees(message);
      if (!message.isTold) complain('never told', message);
    },
    /** Reads the messages in the app, or in one conversation on another device. */
    read(tag?: KnownTag) {
      for (const message of messages) if (!tag || message.tag === tag) message.isTold = true;
    },
    /** A notification is gone. What it told of since that time may be told once more. */
    lose(tag: KnownTag, since = clock.now()) {
      soundedAt.delete(tag);
      for (const message of messages) if (message.tag === tag && message.sentAt > since) message.echoes++;
    },
    /** The notifications as a page or a worker finds them that has heard of these messages. */
    watch: (real: Notifications, heard: readonly Message[]): Notifications => ({
      ...real,
      async display(content, revise) {
        if (!(await real.display(content, revise))) return false;
        const { id, body, silent } = system.told.at(-1)!;
        // Nobody notices what changes without a sound, unless they have just been called to look.
        const isNoticed = !silent || isRecent(shownAt, id, AT_ONCE_MS);
        for (const message of messages) if (isNoticed && message.tag === id) message.isTold = true;
        shownAt.set(id, clock.now());
        if (silent) return true;
        const message = heard.findLast((one) => one.tag === id && one.body === body)!;
        message.sounds++;
        if (message.sounds > 1 + message.echoes) complain('told twice', message);
        if (isRecent(soundedAt, id, AT_ONCE_MS)) complain('two sounds at once', message);
        soundedAt.set(id, clock.now());
        return true;
      },
    }),
  };
}

type Person = ReturnType<typeof createPerson>;

/** The system may stop a hidden page for a while: all that it missed then happens at once. */
function openPage(person: Person, system: FakeNotifications, clock: FakeClock, clockDiffers: number) {
  const heard: Message[] = [];
  let waiting: (() => void)[] | null = null;
  const run = (work: () => void) => {
    if (waiting) waiting.push(work);
    else work();
  };
  const setTimer = (ms: number, fn: () => void) => {
    let isStopped = false;
    clock.setTimer(ms, () => run(() => isStopped || fn()));
    return () => {
      isStopped = true;
    };
  };
  const found: Notifications = {
    ...person.watch(system, heard),
    onShownByWorker: (listener) => system.onShownByWorker((shown) => run(() => listener(shown))),
  };
  const display = createNotificationDisplay(found, { ...clock, setTimer });
  return {
    run,
    display,
    isAwake: () => waiting === null,
    freeze() {
      waiting ??= [];
    },
    wake() {
      const missed = waiting ?? [];
      waiting = null;
      for (const work of missed) work();
    },
    hear(message: Message, isNews = true) {
      const { tag, body, sentAt } = message;
      const content = { title: 'Title', body, sentAt: sentAt + clockDiffers };
      heard.push(message);
      if (isNews) display.scheduleMessageNotification(tag, content);
      const isNewest = () => heard.findLast((one) => one.tag === tag) === message;
      setTimer(1600, () => clock.setTimer(10, () => isNewest() && person.check(message)));
    },
  };
}

/** Returns what the person complains of after a random hour. */
async function live(seed: number): Promise<readonly string[]> {
  const roll = seededDice(seed);
  const clock = createFakeClock();
  const system = createFakeNotifications();
  const person = createPerson(system, clock);
  /** By how much the server's clock is ahead of the phone's. */
  const clockDiffers = pick(roll, [0, 4000]);
  let isHidden = false;
  const appState = { current: () => (isHidden ? 'background' : 'active') };
  const parts: object = { clock, appState, notices: {}, mutes: {} };
  const news = createNews(parts as Parameters<typeof createNews>[0]);

  const open = () => openPage(person, system, clock, clockDiffers);
  let page: ReturnType<typeof open> | null = open();
  let hasLine = true;
  /** The server sends push messages only while it takes the app for hidden or closed. */
  let sendsPushes = false;
  /** What came while there was no line. */
  let missed: Message[] = [];

  /** The service worker starts anew for each push message. */
  const worker = (heard: readonly Message[] = []) =>
    createNotificationDisplay(person.watch(system.inWorker(), heard), clock);
  const takePush = async (message: Message) => {
    if (!isHidden) return;
    person.noteEcho(message);
    await worker([message]).displayMessageNotification(message.tag, 'Title', message.body);
    person.check(message);
  };

  const deeds = {
    send() {
      const tag = pick(roll, TAGS);
      const message = person.newMessage(tag, pick(roll, ['Secret message', 'ok', `text ${clock.now()}`]));
      if (!isHidden) message.isTold = true;
      const own = page;
      if (hasLine && own) own.run(() => isHidden && own.hear(message));
      else missed.push(message);
      if (!sendsPushes) return;
      const delays = pick(roll, [[300], [300], [800], [1400], [4000], [300, 2000], [90_000], []]);
      for (const delay of delays) clock.setTimer(delay, () => void takePush(message));
    },
    hide() {
      isHidden = true;
      if (hasLine) sendsPushes = true;
    },
    async comeBack() {
      page ??= open();
      isHidden = false;
      const cleared = page.display.cancelMessageNotifications();
      page.wake();
      deeds.connect();
      sendsPushes = false;
      person.read();
      await cleared;
      for (const tag of TAGS) person.lose(tag);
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
        if (last && isHidden) page.hear(last, news.hearsOfMissed());
      }
      missed = [];
    },
    freeze() {
      if (isHidden) page?.freeze();
    },
    wake: () => page?.wake(),
    kill() {
      if (!isHidden) return;
      page?.freeze();
      page = null;
      hasLine = false;
      sendsPushes = true;
    },
    readElsewhere() {
      const tag = pick(roll, TAGS);
      const readAt = clock.now();
      const clearedBy = (display: Pick<ReturnType<typeof worker>, 'cancelMessageNotification'>) => () => {
        void display.cancelMessageNotification(tag);
        // It may have told of something newer already.
        person.lose(tag, readAt);
      };
      person.read(tag);
      missed = missed.filter((message) => message.tag !== tag);
      if (hasLine && page) page.run(clearedBy(page.display));
      if (sendsPushes) clock.setTimer(300, clearedBy(worker()));
    },
    swipe() {
      const tag = pick(roll, TAGS);
      system.shown.delete(tag);
      person.lose(tag);
    },
  };
  const { send, hide, connect, swipe } = deeds;
  const often = [send, send, send, hide, connect, swipe, ...Object.values(deeds)];
  for (let step = 0; step < 40; step++) {
    await pick(roll, often)();
    await clock.advance(pick(roll, [100, 500, 2000, 10_000, 60_000]));
  }
  return person.complaints.map((one) => `${seed}: ${one}`);
}

test('each message is told while nobody has the app in front of them, once, and a burst with one sound', async () => {
  const complaints: string[] = [];
  for (let seed = 1; seed <= 500; seed++) complaints.push(...(await live(seed)));
  expect(complaints).toEqual([]);
});
