// The page in which `companyTime.ts` measures: a member's own time in a company of any size and age.
import { createRoot, type Root } from 'react-dom/client';
import type { MobileGateway } from '../src/phone/mobileGateway';
import { systemClock } from '../src/platform/clock';
import { createFakeClock } from '../src/platform/doubles/clock';
import { hours, workweek } from '../src/time/doubles/hours';
import { askedLeave, pricedDay } from '../src/time/doubles/requests';
import { company, createTimeDesk, member } from '../src/time/doubles/timeDesk';
import { createClearMarks } from '../src/time/places/clearMarks';
import { ApprovalsScreen } from '../src/ui/time/approvals/ApprovalsScreen';
import { MyTimeScreen } from '../src/ui/time/MyTimeScreen';
import { PERM } from '../src/vocabulary/community/permissions';
import { dayKey, shiftDay } from '../src/vocabulary/dates/calendar';

const painted = () => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done)));
const place = document.getElementById('root')!;
let root: Root | null = null;
const RESTS_AFTER_MS = 300;

const today = dayKey(Date.now());

/** The records of a company with so many people, over so many days. */
function companyOf(people: number, days: number, asked = days / 7) {
  const year = today.slice(0, 4);
  const ids = Array.from({ length: people }, (_, i) => `p${i}`);
  const past = Array.from({ length: days }, (_, i) => shiftDay(today, -i));
  const features = { workLocations: true, workPatterns: true, leaveSpans: true, teamAbsences: true };
  const roster = [member('ann'), member('boss'), ...ids.map((id) => member(id))];
  const desk = createTimeDesk({ features, roster }, createFakeClock(Date.now()));
  const span = { fromDay: shiftDay(today, -40), toDay: shiftDay(today, 90) };
  desk.take('leave-types', { types: [{ id: 'holiday', name: 'Holiday', deductsFromBalance: true }] });
  desk.take('leave-balance', {
    userId: 'ann',
    leaveYear: year,
    entitlementMinutes: 9600,
    remainingMinutes: 9600,
  });
  desk.take('leave-requests', {
    scope: 'mine',
    requests: Array.from({ length: asked }, (_, i) => {
      const day = shiftDay(today, 7 - i);
      const state = i < 7 ? 'pending' : 'approved';
      return askedLeave({ id: day, state, fromDay: day, toDay: day, days: [pricedDay(day)], createdAt: -i });
    }),
  });
  desk.take('schedule-requests', { scope: 'mine', requests: [] });
  desk.take('member-schedules', {
    userId: 'ann',
    schedules: [workweek('9-17', { effectiveFrom: '2020-01-01' })],
  });
  desk.take('schedule-deviations', {
    userId: 'ann',
    fromDay: shiftDay(today, -400),
    toDay: shiftDay(today, 400),
    deviations: past.map((dayKey) => ({ dayKey, blocks: hours('10-18'), updatedAt: 1 })),
  });
  desk.take('team-absences', { ...span, members: ids.map((userId) => ({ userId, spans: [span] })) });
  const at = (day: string, i: number) => ({
    fromDay: day,
    toDay: day,
    part: 'day',
    location: i % 2 ? { kind: 'home' } : { kind: 'office', officeId: 'o' },
  });
  const marked = Array.from({ length: 28 }, (_, i) => at(shiftDay(today, i), i));
  desk.take('work-locations', {
    ...span,
    members: ids.map((userId) => ({ userId, spans: marked })),
    offices: [{ id: 'o', name: 'Quay office', zone: 'Asia/Tokyo' }],
  });
  const week = [1, 2, 3, 4, 5].map((weekday) => ({ weekday, part: 'day', location: { kind: 'home' } }));
  desk.take('work-patterns', { members: ids.map((userId) => ({ userId, days: week })) });
  // The screen reads nothing else of the gateway.
  return desk.gateway as MobileGateway;
}

const COLLEAGUES = 500;

/** What an approver's phone receives, one after another, when so many requests wait and each colleague is away for a week. */
function inboxFrames(waiting: number): (readonly [type: string, frame: object])[] {
  const requests = Array.from({ length: waiting }, (_, i) => {
    const days = Array.from({ length: 5 }, (_, d) => shiftDay(today, 7 + (i % 40) + d));
    const [fromDay, toDay] = [days[0]!, days.at(-1)!];
    return askedLeave({
      id: `r${i}`,
      userId: `p${i}`,
      fromDay,
      toDay,
      days: days.map((day) => pricedDay(day)),
    });
  });
  const members = Array.from({ length: COLLEAGUES }, (_, i) => {
    const fromDay = shiftDay(today, i % 60);
    return { userId: `p${i}`, spans: [{ fromDay, toDay: shiftDay(fromDay, 7) }] };
  });
  return [
    ['leave-types', { types: [{ id: 'holiday', name: 'Holiday', deductsFromBalance: true }] }],
    ['leave-requests', { scope: 'pending', requests }],
    ['member-schedules', { userId: 'ann', schedules: [workweek()] }],
    ['schedule-requests', { scope: 'pending', requests: [] }],
    ['team-absences', { fromDay: today, toDay: shiftDay(today, 90), members }],
    ['leave-requests', { scope: 'pending', requests }],
  ];
}

const buttonOf = (label: string) =>
  [...place.querySelectorAll<HTMLElement>('[role=button]')].find((button) =>
    button.textContent?.match(label),
  );

const companyTimeBench = {
  /** The time until the member's own hours are shown, in ms. */
  async open(people: number, days: number, asked?: number): Promise<number> {
    root?.unmount();
    const gateway = companyOf(people, days, asked);
    const clearMarks = createClearMarks(gateway, systemClock);
    await painted();
    const start = performance.now();
    root = createRoot(place);
    const props = { community: company, gateway, clearMarks, selfUserId: 'ann', onBack: () => {} };
    root.render(<MyTimeScreen {...props} />);
    do await painted();
    while (!place.textContent?.includes('p0') || !place.textContent.includes('You have'));
    return performance.now() - start;
  },
  /** Opens the list of all people or requests; the time until the page no longer changes, in ms. */
  async showAll(what: 'people' | 'requests'): Promise<number> {
    const button = buttonOf(`Show all .* ${what}`)!;
    button.scrollIntoView({ block: 'center' });
    await painted();
    const start = performance.now();
    let changed = start;
    const changes = new MutationObserver(() => {
      changed = performance.now();
    });
    changes.observe(place, { childList: true, subtree: true });
    button.click();
    do await painted();
    while (performance.now() - changed < RESTS_AFTER_MS);
    changes.disconnect();
    return changed - start;
  },
  /** The time until all of so many own requests are shown, in ms. */
  async showRequests(asked: number): Promise<number> {
    await companyTimeBench.open(5, 7, asked);
    return companyTimeBench.showAll('requests');
  },
  /** The time until an approver can approve the first of so many requests, in ms. */
  async approve(waiting: number): Promise<number> {
    root?.unmount();
    const owned = { ...company, ownerId: 'ann' };
    const position = (i: number) => ({ department: `${i % 20}` });
    const colleagues = Array.from({ length: COLLEAGUES }, (_, i) =>
      member(`p${i}`, { position: position(i) }),
    );
    const desk = createTimeDesk(
      {
        community: owned,
        features: { teamAbsences: true },
        perms: PERM.APPROVE_LEAVE | PERM.APPROVE_SCHEDULE,
        roster: [member('ann'), ...colleagues],
      },
      createFakeClock(Date.now()),
    );
    const frames = inboxFrames(waiting);
    await painted();
    const start = performance.now();
    root = createRoot(place);
    root.render(
      <ApprovalsScreen
        community={owned}
        gateway={desk.gateway as MobileGateway}
        selfUserId="ann"
        onDecide={() => {}}
        onBack={() => {}}
        onOpenMyTime={() => {}}
      />,
    );
    do {
      await painted();
      const next = frames.shift();
      if (next) desk.take(...next);
      else buttonOf('Approve')?.click();
    } while (!desk.asked().includes('leave-request-decide'));
    return performance.now() - start;
  },
  async scroll(frames: number): Promise<void> {
    const list = [...place.querySelectorAll('div')].find(
      (one) => getComputedStyle(one).overflowY === 'auto',
    )!;
    for (let i = 0; i < frames; i++) {
      list.scrollTop += 150;
      await new Promise(requestAnimationFrame);
    }
    if (list.scrollTop < frames * 75) throw new Error('The page did not scroll');
  },
};

export type CompanyTimeBench = typeof companyTimeBench;

Object.assign(globalThis, { companyTimeBench });
