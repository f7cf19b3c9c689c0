// The page in which `companyTime.ts` measures: a member's own time in a company of any size and age.
import { createRoot, type Root } from 'react-dom/client';
import type { MobileGateway } from '../src/phone/mobileGateway';
import { systemClock } from '../src/platform/clock';
import { createFakeClock } from '../src/platform/doubles/clock';
import { hours, workweek } from '../src/time/doubles/hours';
import { askedLeave, pricedDay } from '../src/time/doubles/requests';
import { company, createTimeDesk, member } from '../src/time/doubles/timeDesk';
import { createClearMarks } from '../src/time/places/clearMarks';
import { MyTimeScreen } from '../src/ui/time/MyTimeScreen';
import { dayKey, shiftDay } from '../src/vocabulary/dates/calendar';

const painted = () => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done)));
const place = document.getElementById('root')!;
let root: Root | null = null;

/** The records of a company with so many people, over so many days. */
function companyOf(people: number, days: number) {
  const today = dayKey(Date.now());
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
    requests: past
      .filter((_, i) => i % 7 === 0)
      .map((day) =>
        askedLeave({ id: day, state: 'approved', fromDay: day, toDay: day, days: [pricedDay(day)] }),
      ),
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

const press = (label: string) =>
  [...place.querySelectorAll<HTMLElement>('[role=button]')]
    .find((button) => button.textContent?.startsWith(label))
    ?.click();

const companyTimeBench = {
  /** The time until the member's own hours are shown, in ms. */
  async open(people: number, days: number): Promise<number> {
    root?.unmount();
    const gateway = companyOf(people, days);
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
  /** Opens the list of all colleagues. */
  async showAll(people: number): Promise<void> {
    press('Show all');
    do await painted();
    while (!place.textContent?.includes(`p${people - 1}`));
    await painted();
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
