// A company's working time: in the end every screen must show what the server has, and there may be no more requests
// than presses.
import {
  type CommunityRecord,
  communitiesIn,
  newCommunity,
} from '../practice-server/communities/communityRecords';
import { seedTime } from '../practice-server/time/companySeed';
import { memberTime, timeOf } from '../practice-server/time/companyTime';
import { hoursList } from '../practice-server/time/hours';
import { balanceOf } from '../practice-server/time/leaveLedger';
import { leaveList } from '../practice-server/time/leaveViews';
import { pick } from '../src/platform/doubles/dice';
import { createApprovals } from '../src/time/approvals/approvals';
import { createHoursEditor } from '../src/time/hours/hoursEditor';
import { createInFlight, type Press } from '../src/time/inFlight';
import { type AskLeave, createAskLeave } from '../src/time/leave/askLeave';
import { createMyTime } from '../src/time/leave/myTime';
import { createUsualWeekForm } from '../src/time/places/usualWeekForm';
import { createWhereIWork } from '../src/time/places/whereIWork';
import { createWorkRead } from '../src/time/places/workRead';
import { createTimePresses } from '../src/time/requestPresses';
import { createSickReports } from '../src/time/sickness/sickReportsRead';
import { PERM } from '../src/vocabulary/community/permissions';
import { type CalendarDay, shiftDay } from '../src/vocabulary/dates/calendar';
import type { Device } from './device';
import type { Soak, SoakPart } from './soak';

const DAYS_MARKED = 13;
const DAYS_WORKED = 40;
const daysFrom = (day: CalendarDay, count: number) =>
  Array.from({ length: count }, (_, i) => shiftDay(day, i));

const titled = (requests: readonly { readonly id: string; readonly state?: string }[] = []) =>
  requests.map(({ id, state = '' }) => `${id} ${state}`).sort();

function openScreens({ app, userId }: Device, companyId: string, today: CalendarDay) {
  const { gateway } = app.phone;
  const { clock } = app;
  const company = gateway.communities.all.get(companyId);
  if (!company) return undefined;
  const myTime = createMyTime(gateway, company, userId, clock);
  const approvals = createApprovals(gateway, company, userId, (day) => day, clock);
  const sick = createSickReports(gateway, company, clock, { decider: false });
  const work = createWorkRead(gateway, company, userId, clock);
  const ends = [myTime, approvals, sick, work].map((screen) => screen.open());
  work.setRange({ fromDay: today, toDay: shiftDay(today, DAYS_MARKED) });
  return {
    myTime,
    approvals,
    sick,
    work,
    today,
    buttons: createTimePresses(gateway, companyId),
    press: (press: Press) => createInFlight(gateway, clock).press(press),
    /** The form of a leave request that isn't in the list yet. */
    asking: null as AskLeave | null,
    askLeave(day: CalendarDay): boolean {
      const form = createAskLeave(gateway, myTime, { onLanded: () => leave() }, clock);
      const end = form.open();
      const leave = () => {
        this.asking = null;
        end();
      };
      form.setTypeId('holiday');
      form.setFrom(day);
      form.setTo(day);
      this.asking = form;
      if (!form.get().canSend) leave();
      else form.send();
      return this.asking !== null;
    },
    /** Moves half an hour from one day to another. */
    moveHours(from: CalendarDay, to: CalendarDay): boolean {
      const editor = createHoursEditor(gateway, company, userId, { onSettled: () => end() }, clock);
      const end = editor.open();
      for (const [day, more] of [
        [from, -30],
        [to, 30],
      ] as const) {
        const [first, ...others] = editor.get().effectiveFor(day) ?? [];
        if (!first || !editor.addEditDay(day)) continue;
        editor.setEditBlocks(day, [{ ...first, minutes: first.minutes + more }, ...others]);
      }
      const { canSubmit } = editor.get();
      if (canSubmit) editor.submit();
      else end();
      return canSubmit;
    },
    mark(day: CalendarDay, kind: 'home' | 'office'): void {
      const form = createWhereIWork(gateway, company, userId, work, { day, onSaved: () => end() }, clock);
      const end = form.open();
      form.set({ kind, toDay: shiftDay(day, 1) });
      form.save();
    },
    setUsually(weekday: number, choice: string): void {
      const form = createUsualWeekForm(gateway, company, userId, work, () => end(), clock);
      const end = form.open();
      form.setDay(weekday, choice);
      form.save();
    },
    close() {
      for (const end of ends) end();
    },
  };
}
type Screens = NonNullable<ReturnType<typeof openScreens>>;

/** Pairs of what a member's screens show and what the server has. */
function comparisons(
  { myTime, approvals, sick, work, today }: Screens,
  company: CommunityRecord,
  me: string,
  now: number,
) {
  const time = timeOf(company);
  const own = memberTime(company, me, now);
  const page = myTime.get();
  const reports = time.sickReports.filter(({ userId }) => userId === me).reverse();
  const spell = ({ id, recoveredDay }: (typeof reports)[number]) => `${id} ${recoveredDay}`;
  const pending = [leaveList, hoursList].flatMap((list) =>
    titled(list(company, me, 'pending', now).requests),
  );
  const [marked, worked] = [daysFrom(today, DAYS_MARKED), daysFrom(today, DAYS_WORKED)];
  const kinds = (member: string) => marked.map((day) => work.get().ownDayOf(member, day).day?.kind);
  const kindsKept = (member: string) =>
    marked.map(
      (day) => time.places.get(member)?.find((s) => s.fromDay <= day && s.toDay >= day)?.location.kind,
    );
  const members = [...company.members.keys()];
  return {
    'their leave': [titled(page.mine), titled(leaveList(company, me, 'mine', now).requests)],
    'their changes of hours': [titled(page.hoursMine), titled(hoursList(company, me, 'mine', now).requests)],
    'what waits for them': [
      titled(approvals.get().rows.map(({ item }) => (item.kind === 'leave' ? item.leave : item.hours))),
      pending.sort(),
    ],
    'what is left': [page.balance?.remainingMinutes, balanceOf(company, me, page.year, now).remainingMinutes],
    'their hours': [worked.map(page.hoursOn), worked.map(own.hoursOn)],
    'their sickness': [sick.get().mine?.map(spell), reports.map(spell)],
    'where people work': [members.map(kinds), members.map(kindsKept)],
    'their usual week': [work.get().patternOf(me), time.usualWeeks.get(me) ?? []],
  };
}

export function workingTime(): SoakPart {
  let companyId = '';
  /** The open screens of each running app. */
  const open = new WeakMap<Device['app'], Screens>();
  /** How often leave was requested for each day. */
  const presses = new Map<CalendarDay, number>();

  const companyOf = ({ server }: Soak) => communitiesIn(server.world).get(companyId)!;
  function look(device: Device, soak: Soak): Screens | undefined {
    const { app, userId } = device;
    const { today } = memberTime(companyOf(soak), userId, app.clock.now());
    const screens = open.get(app) ?? openScreens(device, companyId, today);
    if (screens) open.set(app, screens);
    return screens;
  }
  const onScreens =
    (deed: (screens: Screens, soak: Soak, device: Device) => string | undefined): SoakPart['deeds'][number] =>
    (device, soak) => {
      const screens = look(device, soak);
      return screens && deed(screens, soak, device);
    };
  const dayAhead = ({ today }: Screens, { roll }: Soak) => shiftDay(today, 1 + roll(DAYS_WORKED));

  return {
    prepare(world, { ada, ben, cleo }) {
      const company = newCommunity('Works', 'company', cleo!, world.now());
      const permissions = PERM.APPROVE_LEAVE | PERM.APPROVE_SCHEDULE;
      company.roles.push({ id: 'lead', name: 'Lead', rank: 1, permissions });
      company.members.set(ada!, { roleIds: ['lead'] });
      company.members.set(ben!, { roleIds: [] });
      communitiesIn(world).set(company.id, company);
      seedTime(company, [ada!, ben!], world.now());
      companyId = company.id;
    },

    deeds: [
      ({ app }) => {
        const screens = open.get(app);
        if (!screens || screens.asking) return undefined;
        screens.close();
        open.delete(app);
        return 'looks at their time no more';
      },
      onScreens((screens, soak) => {
        const day = dayAhead(screens, soak);
        if (screens.asking || presses.has(day) || !screens.askLeave(day)) return undefined;
        presses.set(day, 1);
        return `asks for leave on ${day}`;
      }),
      onScreens((screens, soak) => {
        const [from, to] = [dayAhead(screens, soak), dayAhead(screens, soak)];
        return screens.moveHours(from, to) ? `moves hours from ${from} to ${to}` : undefined;
      }),
      onScreens(({ approvals, buttons, press }, { roll }) => {
        const rows = approvals.get().rows.filter(({ decide }) => decide.state === 'enabled');
        if (rows.length === 0) return undefined;
        const { item } = pick(roll, rows);
        const approve = roll(2) === 0;
        press(buttons.decide(item, approve));
        return `${approve ? 'approves' : 'declines'} ${item.kind} on ${item.fromDay}`;
      }),
      onScreens(({ myTime, buttons, press }, { roll }) => {
        const mine =
          myTime.get().mine?.filter(({ state }) => state === 'pending' || state === 'approved') ?? [];
        if (mine.length === 0) return undefined;
        const { id, state, fromDay } = pick(roll, mine);
        press(buttons.cancelLeave(id, state === 'approved'));
        return `takes back the leave on ${fromDay}`;
      }),
      onScreens(({ sick, today, buttons, press }, { roll }) => {
        const { current } = sick.get();
        const back = current && shiftDay(current.fromDay, roll(2));
        press(back ? buttons.endSickness(current.id, back) : buttons.reportSick(today, undefined));
        return current ? 'is back' : 'is sick';
      }),
      onScreens((screens, { roll }) => {
        const day = shiftDay(screens.today, roll(DAYS_MARKED));
        screens.mark(day, pick(roll, ['home', 'office']));
        return `says where they work on ${day}`;
      }),
      onScreens((screens, { roll }) => {
        screens.setUsually(roll(7), pick(roll, ['', 'home', 'office']));
        return 'changes their usual week';
      }),
    ],

    settle({ devices }) {
      const asking = devices.flatMap(({ app }) => open.get(app) ?? []).filter((screens) => screens.asking);
      for (const screens of asking) {
        const { sending, canSend, from, error } = screens.asking!.get();
        if (sending) continue;
        // Refused, or the day was granted meanwhile through another device.
        if (error !== null || !canSend) screens.asking = null;
        else {
          presses.set(from, presses.get(from)! + 1);
          screens.asking!.send();
        }
      }
      return asking.length === 0;
    },

    async check(soak) {
      const company = companyOf(soak);
      const { leaveRequests } = timeOf(company);
      const complaints = [...presses].flatMap(([day, count]) => {
        const stored = leaveRequests.filter(({ fromDay, toDay }) => fromDay === day && toDay === day).length;
        return stored > count ? [`${day} was asked for ${count} times and stands there ${stored} times`] : [];
      });
      for (const device of soak.devices) {
        const wrong = () => {
          const screens = look(device, soak);
          if (!screens) return [`${device.name} knows no company`];
          const compared = comparisons(screens, company, device.userId, device.app.clock.now());
          return Object.entries(compared)
            .map(([what, sides]) => [what, ...sides.map((side) => JSON.stringify(side))])
            .filter(([, shown, wanted]) => shown !== wanted)
            .map(([what, shown, wanted]) => `${device.name} shows as ${what}: ${shown}. Wanted: ${wanted}`);
        };
        if (!(await soak.until(() => wrong().length === 0))) complaints.push(...wrong());
      }
      return complaints;
    },
  };
}
