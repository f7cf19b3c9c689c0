import type { ReactElement } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { MobileGateway } from '../../phone/mobileGateway';
import { systemClock } from '../../platform/clock';
import { middleOf, tap } from '../../platform/doubles/finger';
import { HOURS_OFFLINE } from '../../time/hours/hoursEditorRules';
import { createClearMarks } from '../../time/places/clearMarks';
import { WAITING_FOR_CONNECTION } from '../../vocabulary/chat/pendingRows';
import { shiftDay } from '../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../vocabulary/dates/timeLabels';
import { ConnectionWaitContext } from '../controls/connectionWait';
import { openPhone } from '../messages/conversations/doubles/phone';
import { useBackLayer } from '../overlays/backLayers';
import { ApprovalsScreen } from './approvals/ApprovalsScreen';
import { MyTimeScreen } from './MyTimeScreen';

const features = {
  leaveSpans: true,
  leaveCancel: true,
  sickReports: true,
  teamAbsences: true,
  workLocations: true,
};
const today = '2026-10-06';
const noon = new Date(`${today}T12:00`);
// A fixed date: on 31 December, leave for tomorrow is charged to another balance than the one on show.
beforeEach(() => void vi.useFakeTimers({ now: noon, toFake: ['Date'], shouldAdvanceTime: true }));
afterEach(() => void vi.useRealTimers());

const LONG = 'Maximiliane-Konstantinopel von und zu Hohenschwangau-Neuschwanstein';
const community = {
  id: 'c',
  name: 'A company whose name goes on for longer than any phone is wide, and then some more',
  kind: 'company',
  ownerId: 'boss',
  channels: [],
  roles: [],
  myPerms: { community: 1 },
};
const people = [
  { userId: 'me', displayName: 'Me', roleIds: [], status: 'online', discriminator: '0001' },
  { userId: 'boss', displayName: LONG, roleIds: [], status: 'online', discriminator: '0002' },
];
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const week = Array.from({ length: 7 }, () => [{ startMinute: 540, minutes: 480 }]);
const request = (fields: object = {}) => ({
  id: 'l1',
  userId: 'me',
  typeId: 'h',
  state: 'pending',
  createdAt: Date.now(),
  fromDay: shiftDay(today, 1),
  toDay: shiftDay(today, 1),
  minutes: 480,
  days: [{ dayKey: shiftDay(today, 1), blocks: week[0], minutes: 480 }],
  ...fields,
});
const requests = (...list: object[]) => ({
  type: 'leave-requests',
  communityId: 'c',
  scope: 'mine',
  requests: list,
});

const contract = (blocks: object[][]) => ({
  type: 'member-schedules',
  communityId: 'c',
  userId: 'me',
  schedules: [
    { id: 's', effectiveFrom: '2020-01-01', mode: 'fullDays', contractedWeeklyMinutes: 3360, blocks },
  ],
});

const answers = [
  { type: 'leave-types', types: [{ id: 'h', name: 'Holiday', deductsFromBalance: true }] },
  {
    type: 'leave-balance',
    userId: 'me',
    leaveYear: today.slice(0, 4),
    entitlementMinutes: 9600,
    usedMinutes: 7200,
    remainingMinutes: 2400,
  },
  requests(),
  { type: 'schedule-requests', scope: 'mine', requests: [] },
  contract(week),
  {
    type: 'schedule-deviations',
    userId: 'me',
    fromDay: `${Number(today.slice(0, 4)) - 1}-01-01`,
    toDay: shiftDay(today, 400),
    deviations: [],
    corrections: [],
  },
  { type: 'sick-reports', scope: 'mine', reports: [] },
  {
    type: 'work-locations',
    fromDay: shiftDay(today, -30),
    toDay: shiftDay(today, 60),
    members: [
      { userId: 'boss', spans: [{ fromDay: today, toDay: today, part: 'day', location: { kind: 'home' } }] },
    ],
    offices: [],
  },
].map((frame) => ({ communityId: 'c', ...frame }));

async function open(screen: (gateway: MobileGateway) => ReactElement, shown: object = community) {
  const phone = await openPhone(() => null, features);
  phone.deliver({ type: 'community-list', communities: [shown] });
  phone.deliver({ type: 'community-roster', communityId: 'c', members: people });
  await phone.redraw(screen);
  return phone;
}

const myTime = (gateway: MobileGateway) => (
  <MyTimeScreen
    community={gateway.communities.all.get('c')!}
    gateway={gateway}
    selfUserId="me"
    clearMarks={createClearMarks(gateway, systemClock)}
    onBack={() => {}}
  />
);

/** The back layer that the shell puts around the page. */
function BackLayer({ onBack, children }: { readonly onBack: () => void; readonly children: ReactElement }) {
  useBackLayer(true, 'myTime', onBack);
  return children;
}

test('a member asks for a day off, sees it land, and takes it back', async () => {
  const phone = await open(myTime);
  phone.deliver(...answers);
  await expect.element(page.getByText('You have ≈ 5 days left')).toBeVisible();
  await expect.element(page.getByText(LONG)).toBeVisible();
  await button('Ask for time off').click();
  await button(calendarDayLabel(shiftDay(today, 1), today)).click();
  const chosen = page.getByRole('button', { pressed: true });
  await expect.element(chosen).toHaveAccessibleName(calendarDayLabel(shiftDay(today, 1), today));
  await expect.element(page.getByText('This uses 8h → 32h left')).toBeInViewport();
  await button('Send request').click();
  expect(phone.take('leave-request')).toMatchObject([{ typeId: 'h', fromDay: shiftDay(today, 1) }]);
  phone.deliver(requests(request()));
  await expect.element(button('Send request')).not.toBeInTheDocument();
  await expect.element(page.getByText('Request sent')).toBeInTheDocument();
  await expect.element(page.getByText('Holiday · 1 day · 8h')).toBeVisible();
  await button('Withdraw').click();
  await button('Keep it').click();
  expect(phone.take('leave-request-cancel')).toEqual([]);
  await button('Withdraw').click();
  await vi.waitFor(async () => {
    await page.getByRole('dialog').getByRole('button', { name: 'Withdraw' }).click();
    expect(phone.take('leave-request-cancel')).toMatchObject([{ requestId: 'l1' }]);
  });
});

test('the days of a form stay under the finger while fields below them come and go', async () => {
  const phone = await open(myTime);
  phone.deliver(...answers);
  await button('Where I work').click();
  const day = (after: number) => button(calendarDayLabel(shiftDay(today, after), today));
  // Waits until the sheet has slid in.
  await day(1).hover();
  const next = middleOf(day(2).element());
  await day(1).click();
  await expect.element(page.getByText('How much of the day')).not.toBeInTheDocument();
  expect(middleOf(day(2).element())).toEqual(next);
});

test('over the keyboard of a phone on its side, the note of a request is in view while it is written', async () => {
  const phone = await open(myTime);
  phone.deliver(...answers);
  await button('Ask for time off').click();
  await button(calendarDayLabel(shiftDay(today, 1), today)).click();
  const note = page.getByLabelText('Note for the approver');
  onTestFinished(() => page.viewport(412, 915));
  await page.viewport(915, 190);
  await vi.waitFor(async () => {
    // As the browser does when the keyboard opens.
    note.element().scrollIntoView({ block: 'center' });
    await expect.element(note, { timeout: 100 }).toBeInViewport({ ratio: 0.99 });
  });
});

test('withdrawing a request that was decided meanwhile shows the server’s refusal', async () => {
  const phone = await open(myTime);
  phone.deliver(...answers, requests(request()));
  await button('Withdraw').click();
  phone.deliver(requests(request({ state: 'approved' })));
  await expect.element(page.getByText('Approved', { exact: true }).first()).toBeInTheDocument();
  await vi.waitFor(async () => {
    await page.getByRole('dialog').getByRole('button', { name: 'Withdraw' }).click();
    expect(phone.take('leave-request-cancel')).toHaveLength(1);
  });
  const refusal = { for: 'leave-request-cancel', ref: 'l1', error: 'It was approved already.' };
  phone.deliver({ type: 'community-error', ...refusal });
  expect(phone.notices.get().notice).toBe(refusal.error);
});

test('without a connection nothing can be taken back or reported, and the page says why if that lasts', async () => {
  const during = (isWaiting: boolean) => (gateway: MobileGateway) => (
    <ConnectionWaitContext value={isWaiting}>{myTime(gateway)}</ConnectionWaitContext>
  );
  const phone = await open(during(false));
  const approved = request({ state: 'approved' });
  phone.deliver(...answers, requests(approved));
  await button('Cancel leave').click();
  phone.loseLine();
  await vi.waitFor(() => page.getByRole('dialog').getByRole('button', { name: 'Cancel this leave' }).click());
  expect(phone.notices.get().notice).toBe(HOURS_OFFLINE);
  await expect.element(button('Cancel leave')).toBeDisabled();
  // A line that comes and goes with each short break would move all requests below it.
  expect(page.getByText(HOURS_OFFLINE).elements()).toEqual([]);
  await phone.redraw(during(true));
  await expect.element(page.getByText(HOURS_OFFLINE)).toBeVisible();
  await button('Report sick').click();
  await expect.element(button('Report sick')).toBeDisabled();
  await expect.element(page.getByText(HOURS_OFFLINE).first()).toBeVisible();
});

test('without a connection, cards that aren’t loaded say that they wait for it', async () => {
  const phone = await open(myTime);
  await expect.element(page.getByText('Loading…').first()).toBeVisible();
  phone.loseLine();
  await expect.element(page.getByText('Loading…')).not.toBeInTheDocument();
  await expect.element(page.getByText(WAITING_FOR_CONNECTION).first()).toBeVisible();
});

test('in a company of thirty, the leave balance is in view as the page opens', async () => {
  const phone = await open(myTime);
  const crew = Array.from({ length: 30 }, (_, i) => ({
    ...people[0],
    userId: `${i}`,
    displayName: `No. ${i}`,
  }));
  const spans = [{ fromDay: today, toDay: today, part: 'day', location: { kind: 'home' } }];
  const marked = (count: number) => {
    const members = crew.slice(0, count).map(({ userId }) => ({ userId, spans }));
    return answers.map((answer) => (answer.type === 'work-locations' ? { ...answer, members } : answer));
  };
  phone.deliver(
    { type: 'community-roster', communityId: 'c', members: [...people, ...crew] },
    ...marked(crew.length),
  );
  await expect.element(page.getByText('No. 0')).toBeVisible();
  await expect.element(page.getByText('You have ≈ 5 days left')).toBeInViewport();
  // A button in place of the fourth would take as much room as that person.
  phone.deliver(...marked(4));
  await expect.element(page.getByText('No. 3')).toBeVisible();
});

test('before the year’s entitlement is set, the card already tells of the hours carried over', async () => {
  const phone = await open(myTime);
  const year = { entitlementMinutes: null, takenMinutes: 0, remainingMinutes: null };
  const carried = { inMinutes: 1440, cappedMinutes: 0, takenMinutes: 960, remainingMinutes: 480 };
  const balance = {
    entitlementMinutes: null,
    usedMinutes: 960,
    remainingMinutes: null,
    pots: { year, carried },
  };
  phone.deliver(
    ...answers.map((frame) => (frame.type === 'leave-balance' ? { ...frame, ...balance } : frame)),
  );
  await expect.element(page.getByText('Your leave has not been set up yet')).toBeVisible();
  await expect.element(page.getByText('24h carried from 2025')).toBeVisible();
  await expect.element(page.getByText('8h of it left')).toBeVisible();
});

test('a kind of leave whose name is one long word leaves room for all that stands beside it', async () => {
  const phone = await open(myTime);
  const types = ['Bildungsurlaubsfreistellungsvereinbarungsbescheinigung', 'Holiday'].map((name, i) => ({
    id: 'hx'[i],
    name,
  }));
  phone.deliver(...answers, { type: 'leave-types', communityId: 'c', types }, requests(request()));
  await button('Ask for time off').click();
  await expect.element(page.getByRole('radio', { name: types[0]!.name })).toBeVisible();
  for (const text of page.getByText(types[0]!.name).elements()) {
    expect(text.scrollWidth).toBeLessThanOrEqual(text.parentElement!.clientWidth);
  }
  await expect.element(page.getByText('Pending', { exact: true })).toBeInViewport({ ratio: 1 });
});

test.each(['Ask for time off', 'Report sick'])(
  'a new day begins on the screen, but not beneath the form of “%s”',
  async (form) => {
    const phone = await open(myTime);
    phone.deliver(...answers);
    await button(form).click();
    const tomorrow = shiftDay(today, 1);
    const isOpen = button('Cancel');
    vi.setSystemTime(Date.now() + 86_400_000);
    document.dispatchEvent(new Event('visibilitychange'));
    await isOpen.hover();
    await expect.element(isOpen).toBeInTheDocument();
    await isOpen.click();
    await expect
      .element(page.getByRole('radio', { name: calendarDayLabel(tomorrow, tomorrow) }))
      .toBeChecked();
  },
);

test('a button that an answer has just put under the finger ignores the first press', async () => {
  const phone = await open(myTime);
  phone.deliver(...answers);
  await expect.element(button('Report sick')).toBeVisible();
  const report = { id: 's', userId: 'me', fromDay: shiftDay(today, -1) };
  const came = performance.now();
  phone.deliver({ type: 'sick-reports', communityId: 'c', scope: 'mine', reports: [report] });
  const back = () => button('Back tomorrow').query();
  tap(middleOf(await vi.waitUntil(back, { interval: 1 })), came);
  expect(phone.take('sick-recovered')).toEqual([]);
  await button('Back tomorrow').click();
  expect(phone.take('sick-recovered')).toHaveLength(1);
});

test('who was back as expected can say so days later', async () => {
  const phone = await open(myTime);
  phone.deliver(...answers);
  const [fromDay, expectedBackDay] = [shiftDay(today, -6), shiftDay(today, -2)];
  const report = { id: 's', userId: 'me', fromDay, expectedBackDay };
  phone.deliver({ type: 'sick-reports', communityId: 'c', scope: 'mine', reports: [report] });
  await button(`Back since ${calendarDayLabel(expectedBackDay, today)}`).click();
  expect(phone.take('sick-recovered')).toMatchObject([{ recoveredDay: expectedBackDay }]);
});

test('a sick report begun in the evening and sent the next morning begins with that morning', async () => {
  const phone = await open(myTime);
  phone.deliver(...answers);
  await button('Report sick').click();
  const tomorrow = shiftDay(today, 1);
  vi.setSystemTime(Date.now() + 86_400_000);
  document.dispatchEvent(new Event('visibilitychange'));
  await expect
    .element(page.getByRole('radio', { name: calendarDayLabel(tomorrow, tomorrow) }).first())
    .toBeChecked();
  await button('Report sick').click();
  expect(phone.take('sick-report')).toMatchObject([{ fromDay: tomorrow }]);
});

test('who reports sick by keyboard keeps their place, and Escape leaves the form before the page', async () => {
  const onBack = vi.fn();
  const phone = await open((gateway) => <BackLayer onBack={onBack}>{myTime(gateway)}</BackLayer>);
  phone.deliver(...answers);
  const title = page.getByRole('heading', { name: 'Sick' });
  await button('Report sick').click();
  await expect.element(button('Cancel')).toBeVisible();
  await expect.element(title).toHaveFocus();
  await userEvent.tab();
  await expect
    .element(page.getByRole('radio', { name: calendarDayLabel(today, today) }).first())
    .toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Cancel')).not.toBeInTheDocument();
  await expect.element(title).toHaveFocus();
  expect(onBack).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(onBack).toHaveBeenCalledOnce();
});

const approver = { ...community, ownerId: 'me', myPerms: { community: 0xffffff } };
const approvals = (gateway: MobileGateway, pressed: object = {}) => (
  <ApprovalsScreen
    {...pressed}
    community={gateway.communities.all.get('c')!}
    gateway={gateway}
    selfUserId="me"
    onDecide={() => {}}
    onBack={() => {}}
    onOpenMyTime={() => {}}
  />
);
const pending = (...ids: string[]) => ({
  ...requests(...ids.map((id) => request({ id, userId: 'boss' }))),
  scope: 'pending',
});
const noHours = { type: 'schedule-requests', communityId: 'c', scope: 'pending', requests: [] };

test('a page left open says how long people have been waiting, and names the year that has passed', async () => {
  vi.useFakeTimers({ now: noon, toFake: ['Date', 'setInterval', 'clearInterval'] });
  const phone = await open(approvals, approver);
  const passMinute = () => {
    for (let half = 0; half < 2; half++) {
      vi.advanceTimersByTime(30_000);
      phone.deliver({ type: 'pong' });
    }
  };
  const day = shiftDay(today, 1);
  const absences = { type: 'team-absences', communityId: 'c', fromDay: day, toDay: day, members: [] };
  phone.deliver(answers[0]!, pending('l1'), noHours, absences);
  await expect.element(page.getByText(/^asked today/)).toBeVisible();
  const note = page.getByRole('textbox');
  await note.fill('Who stands in for you?');
  phone.take('leave-request-list-req');
  vi.setSystemTime(Date.now() + 3 * 86_400_000);
  passMinute();
  await expect.element(page.getByText(/^asked 3 days ago/)).toBeVisible();
  await expect.element(note).toHaveValue('Who stands in for you?');
  // The balances in the list may have changed since yesterday.
  expect(phone.take('leave-request-list-req')).toHaveLength(1);
  vi.setSystemTime(Date.now() + 366 * 86_400_000);
  passMinute();
  await expect
    .element(page.getByText(calendarDayLabel(day, shiftDay(today, 369)), { exact: true }))
    .toBeVisible();
});

test('an approver is told of a refusal that arrives together with the list from which the request is gone', async () => {
  const phone = await open(approvals, approver);
  phone.deliver(answers[0]!, pending('l1'), noHours);
  await button('Approve').click();
  expect(phone.take('leave-request-decide')).toHaveLength(1);
  const refusal = { for: 'leave-request-decide', ref: 'l1', error: 'It was declined already.' };
  phone.deliver({ type: 'community-error', ...refusal }, pending());
  await expect.poll(() => phone.notices.get().notice).toBe(refusal.error);
});

test('a day without hours can’t be made shorter, and the answer is in view', async () => {
  const phone = await open(myTime);
  phone.deliver(...answers, contract(week.map((blocks, day) => (day % 6 === 0 ? [] : blocks))));
  await button('Ask for time off').click();
  await page.getByRole('radio', { name: 'Shorter day' }).click();
  await button('Next month').click();
  await page.getByRole('button', { name: /^Sat/ }).nth(2).click();
  await button('Make it shorter').click();
  await expect.element(page.getByText('You do not work that day')).toBeInViewport({ ratio: 1 });
});

test('a shorter day says at the foot of its sheet what it still lacks, and is sent from there', async () => {
  const phone = await open(myTime);
  phone.deliver(...answers);
  await button('Ask for time off').click();
  await page.getByRole('radio', { name: 'Shorter day' }).click();
  await button('Next month').click();
  await page.getByRole('button', { name: /^Wed/ }).nth(2).click();
  await button('Make it shorter').click();
  const told = async (text: string) => {
    const line = page.getByText(text);
    await expect.element(line).toBeInViewport({ ratio: 1 });
    expect(line.element().closest('[aria-live="polite"]')).not.toBeNull();
    return getComputedStyle(line.element()).color;
  };
  const send = button('Send for approval');
  const warning = await told('1h still to place.');
  await expect.element(send).toBeDisabled();
  await button(/^\+1h on /)
    .first()
    .click();
  expect(await told('Balanced — 1h moved across 2 days.')).not.toBe(warning);
  await expect.element(send).toBeInViewport({ ratio: 0.99 });
  await send.click();
  expect(phone.take('schedule-change-request')).toMatchObject([{ changes: [{}, {}] }]);
});

test('a second tap never decides the request that has slid under the finger', async () => {
  const phone = await open(approvals, approver);
  phone.deliver(pending('l1', 'l2'), noHours);
  const decided = () => phone.take('leave-request-decide');
  await vi.waitFor(async () => {
    await button('Approve').first().click();
    expect(decided()).toMatchObject([{ requestId: 'l1', approve: true }]);
  });
  // Taps in the very moment in which the second request moves up, however slow the machine is.
  const tapped = new Promise<void>((resolve) => {
    const moves = new MutationObserver(() => {
      const left = button('Approve').elements();
      if (left.length !== 1) return;
      moves.disconnect();
      (left[0] as HTMLElement).click();
      resolve();
    });
    moves.observe(document.body, { childList: true, subtree: true });
  });
  phone.deliver(pending('l2'));
  await tapped;
  expect(decided()).toEqual([]);
  // Screen readers go on with the next request.
  await expect.poll(() => document.activeElement?.textContent).toMatch(/ · Leave · 8h/);
  await vi.waitFor(async () => {
    await button('Approve').click();
    expect(decided()).toMatchObject([{ requestId: 'l2' }]);
  });
});

test('a tap just as another request arrives, or absent colleagues push the rows down, decides the request that it was meant for', async () => {
  const phone = await open(approvals, approver);
  phone.deliver(pending('l1', 'l2'), noHours);
  await expect.element(button('Approve').nth(1)).toBeVisible();
  const second = () => button('Approve').nth(1).element();
  await vi.waitUntil(() => getComputedStyle(second()).pointerEvents !== 'none');
  const meant = middleOf(second());
  const day = shiftDay(today, 1);
  const members = [{ userId: 'me', spans: [{ fromDay: day, toDay: day }] }];
  const came = performance.now();
  phone.deliver({ type: 'team-absences', communityId: 'c', fromDay: day, toDay: day, members });
  await vi.waitUntil(() => middleOf(second())[1] > meant[1] + 24, { interval: 1 });
  tap(meant, came);
  expect(phone.take('leave-request-decide')).toMatchObject([{ requestId: 'l2' }]);

  phone.deliver(pending('l1', 'l2', 'l3'));
  await vi.waitUntil(() => button('Approve').elements().length === 3, { interval: 1 });
  tap(middleOf(button('Approve').first().element()));
  expect(phone.take('leave-request-decide')).toMatchObject([{ requestId: 'l1' }]);
});

test('the request of a notification is in view and stays there, however many requests wait', async () => {
  const tapped = (focusTapSeq: number) => (gateway: MobileGateway) =>
    approvals(gateway, { focusRequestId: 'ann’s', focusTapSeq });
  const phone = await open(tapped(1), approver);
  const named = ['Ann', 'Bob', 'Zoe'].map((displayName) => ({
    ...people[0],
    userId: displayName,
    displayName,
  }));
  const ids = Array.from({ length: 150 }, (_, i) => `${i + 100}`);
  const waiting = pending(...ids).requests.map((one, i) => ({ ...one, createdAt: noon.getTime() + i }));
  Object.assign(waiting[80]!, { id: 'ann’s', userId: 'Ann' });
  Object.assign(waiting[81]!, { userId: 'Bob' });
  Object.assign(waiting[140]!, { userId: 'Zoe' });
  phone.deliver(
    { type: 'community-roster', communityId: 'c', members: [...people, ...named] },
    { ...pending(), requests: waiting },
    noHours,
  );
  const note = page.getByLabelText('Note on Ann');
  await expect.element(note).toBeInViewport({ ratio: 0.99 });
  const placeOf = () => Math.round(note.element().getBoundingClientRect().top);
  const place = placeOf();
  const drawn = () => button('Approve').elements().length;
  // The requests around it are drawn after it.
  await expect.poll(drawn).toBeGreaterThan(12);
  expect(drawn()).toBeLessThan(40);
  expect(placeOf()).toBe(place);

  page.getByRole('heading', { name: 'Waiting for you' }).element().scrollIntoView();
  await expect.element(note).not.toBeInViewport();
  await phone.redraw(tapped(2));
  await expect.element(note).toBeInViewport({ ratio: 0.99 });

  // Screen readers go on there, and with the next request after a decision.
  const focusedText = () => document.activeElement?.textContent;
  expect(focusedText()).toMatch(/^Ann · /);
  const approve = button('Approve').elements();
  (approve.find((one) => note.element().compareDocumentPosition(one) & 4) as HTMLElement).focus();
  phone.deliver({ ...pending(), requests: waiting.toSpliced(80, 1) });
  await expect.poll(focusedText).toMatch(/^Bob · /);
  await expect.element(page.getByText(/it was decided or withdrawn/)).toBeInTheDocument();

  // The browser's search finds requests that aren't drawn yet, and scrolls to them.
  expect(page.getByLabelText('Note on Zoe').elements()).toEqual([]);
  page.getByText('Zoe').element().scrollIntoView();
  await expect.element(page.getByLabelText('Note on Zoe')).toBeInTheDocument();
});

test('a request far down the list that is withdrawn never disappears meanwhile', async () => {
  const phone = await open(myTime);
  const mine = Array.from({ length: 20 }, (_, i) => request({ id: `${i}`, createdAt: -i }));
  phone.deliver(...answers, requests(...mine));
  await button('Show all 20 requests').click();
  const states = () => page.getByText(/^(Pending|Withdrawn)$/).elements().length;
  await expect.poll(states).toBe(20);
  const seen: number[] = [];
  const changes = new MutationObserver(() => seen.push(states()));
  changes.observe(document.body, { childList: true, subtree: true });
  phone.deliver(requests(...mine.with(15, { ...mine[15]!, state: 'cancelled' })));
  await expect.element(page.getByText('Withdrawn', { exact: true })).toBeInTheDocument();
  changes.disconnect();
  expect(new Set(seen)).toEqual(new Set([20]));
});
