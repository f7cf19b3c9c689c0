import { useState } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { PERM } from '../../../vocabulary/community/permissions';
import { openPhone } from '../../messages/conversations/doubles/phone';
import { EventsSheet } from '../events/EventsSheet';
import { useEventJoin } from '../events/useEventJoin';
import { ChannelListScreen, type ChannelListScreenProps } from './ChannelListScreen';

const HOUR = 3_600_000;
const channels = [
  { id: 'board', name: 'board', kind: 'text', position: 3, private: true, unread: 100 },
  { id: 'news', name: 'news', kind: 'text', position: 1, unread: 9, mentionUnread: 2 },
  { id: 'corner', name: 'Corner', kind: 'voice', position: 2 },
  { id: 'office', name: 'Office', kind: 'voice', position: 4 },
];
const community = {
  id: 'c',
  name: 'Harbour',
  kind: 'company',
  ownerId: 'ann',
  channels,
  roles: [],
  myPerms: { community: PERM.JOIN_CALL | PERM.APPROVE_LEAVE },
};
const listed = (change: object = {}) => ({
  type: 'community-list',
  communities: [{ ...community, ...change }],
});
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

const events = { onOpenChannel: vi.fn(), onJoinVoice: vi.fn(), onOpenMyTime: vi.fn(), notice: vi.fn() };

type Extra = Partial<Omit<ChannelListScreenProps, 'gateway'>> & { readonly focusEventId?: string };

function Home({ gateway, focusEventId = undefined, ...extra }: Extra & { gateway: MobileGateway }) {
  const shown = useGatewayValue(gateway, (g) => g.communities.all.get('c'));
  const planned = useGatewayValue(gateway, (g) => g.events.communityEvents.get('c'));
  const perms = useGatewayValue(gateway, (g) => g.communities.perms.get('c')) ?? null;
  const rosters = useGatewayValue(gateway, (g) => g.communities.rosters);
  const voiceStates = useGatewayValue(gateway, (g) => g.communities.voiceStates);
  const calendar = useGatewayValue(gateway, (g) => g.events);
  const { join, joiningEvents } = useEventJoin(calendar, events.notice);
  const [open, setOpen] = useState(false);
  if (!shown) return null;
  return (
    <>
      <ChannelListScreen
        gateway={gateway}
        community={shown}
        channelUnread={gateway.communities.unread}
        channelMentionUnread={gateway.communities.mentionUnread}
        voiceStates={voiceStates}
        perms={perms}
        callBusy={false}
        requestRoster={gateway.communities.requestRoster}
        rosters={rosters}
        events={planned}
        requestEvents={calendar.requestCommunityEvents}
        onOpenEvents={() => setOpen(true)}
        approvals={{ items: Array(120).fill(0) }}
        onOpenApprovals={() => {}}
        onOpenMyTime={events.onOpenMyTime}
        onOpenChannel={events.onOpenChannel}
        onJoinVoice={events.onJoinVoice}
        {...extra}
      />
      {open && (
        <EventsSheet
          community={shown}
          events={planned}
          selfId="me"
          focusEventId={focusEventId ?? null}
          requestEvents={calendar.requestCommunityEvents}
          onRsvp={calendar.rsvpCommunityEvent}
          perms={perms}
          eventCall={null}
          callBusy={false}
          joiningEvents={joiningEvents}
          onJoin={join}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}

const open = (extra: Extra = {}) => openPhone((gateway) => <Home gateway={gateway} {...extra} />);

const event = (id: string, startsIn: number, more: object = {}) => ({
  id,
  communityId: 'c',
  title: `Event ${id}`,
  description: '',
  startsAt: Date.now() + startsIn,
  endsAt: Date.now() + startsIn + HOUR,
  ...more,
});
const planned = (...list: readonly object[]) => ({
  type: 'community-events',
  communityId: 'c',
  events: list,
});

beforeEach(() => void vi.clearAllMocks());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('channels are listed in their order, each with its unread count', async () => {
  const phone = await open();
  phone.deliver(listed(), { type: 'voice-state', channelId: 'corner', participantIds: ['ann', 'x'] });
  await expect.element(button('news, 2 mentions')).toBeVisible();
  const rows = page.getByRole('button').elements();
  const spoken = rows.map((row) => row.getAttribute('aria-label') ?? row.textContent);
  expect(spoken).toEqual([
    'Mute notifications for Harbour',
    'My time',
    'Approvals, 120 waiting',
    'Events',
    'news, 2 mentions',
    'board, private channel, 100 unread',
    'Corner2 in call',
    'Office',
  ]);
  await expect.element(page.getByText('99+')).toBeVisible();
  await userEvent.click(button(/^board/));
  expect(events.onOpenChannel).toHaveBeenCalledWith(expect.objectContaining({ id: 'board' }));
  expect(phone.take('community-roster-req')).toEqual([{ communityId: 'c' }]);
  expect(phone.take('community-events-req')).toEqual([{ communityId: 'c' }]);

  phone.deliver(listed({ kind: 'social' }));
  await expect.element(page.getByText('My time')).not.toBeInTheDocument();
  await expect.element(page.getByText('Approvals')).not.toBeInTheDocument();
});

test('with text at twice its size, every row shows its whole name beside its count', async () => {
  // Instead of larger text: half the width of a phone, less the rail of communities.
  const phone = await openPhone((gateway) => (
    <div style={{ display: 'flex', width: 136 }}>
      <Home gateway={gateway} />
    </div>
  ));
  const long = { ...channels[0], name: 'summer-regatta-planning' };
  phone.deliver(listed({ channels: [long, ...channels.slice(1)] }), planned(event('a', HOUR)));
  await expect.element(page.getByText('1 upcoming')).toBeVisible();
  for (const name of ['Approvals', 'Events', 'news', long.name]) {
    const { scrollWidth, clientWidth } = page.getByText(name, { exact: true }).element();
    expect(scrollWidth, name).toBeLessThanOrEqual(clientWidth);
  }
});

test('joining a voice call is confirmed first, and offered only to those with the right', async () => {
  const phone = await open({ connectedVoiceChannelId: 'office' });
  phone.deliver(listed());
  await userEvent.click(button('Corner'));
  await expect.element(page.getByText('Nobody is in the call yet.', { exact: true })).toBeVisible();
  await userEvent.click(button('Cancel'));
  phone.deliver(
    { type: 'voice-state', channelId: 'corner', participantIds: ['ann', 'x'] },
    { type: 'community-roster', communityId: 'c', members: [{ userId: 'ann', displayName: 'Ann' }] },
  );
  await userEvent.click(button(/^Corner/));
  await expect.element(page.getByText(/^Ann and 1 other are in the call\. They’ll hear you/)).toBeVisible();
  expect(events.onJoinVoice).not.toHaveBeenCalled();
  await userEvent.click(button('Join'));
  await userEvent.click(button(/^Office/));
  expect(events.onJoinVoice.mock.calls.map(([channel]) => channel.id)).toEqual(['corner', 'office']);

  phone.deliver(listed({ myPerms: { community: PERM.JOIN_CALL, channels: { corner: PERM.VIEW } } }));
  await expect.element(button(/^Corner/)).toBeDisabled();
  await phone.redraw((gateway) => <Home gateway={gateway} callBusy />);
  await userEvent.click(button('Office'));
  await expect.element(page.getByText('Leave your current call first to join Office.')).toBeVisible();
  await userEvent.click(button('OK'));
  expect(events.onJoinVoice).toHaveBeenCalledTimes(2);
});

test('events that fail to load are requested again, then only when the person retries', async () => {
  const phone = await open();
  phone.deliver(listed());
  await expect.element(button('Events')).toBeVisible();
  phone.take('community-events-req');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  (button('Events').element() as HTMLElement).click();
  await expect.element(page.getByText('Loading…')).toBeVisible();
  const asked = () => phone.take('community-events-req').length;
  expect(asked()).toBe(1);
  vi.advanceTimersByTime(5000);
  expect(asked()).toBe(1);
  vi.advanceTimersByTime(5000);
  await expect.element(page.getByText("Couldn't load events.")).toBeVisible();
  (button('Try again').element() as HTMLElement).click();
  await expect.poll(asked).toBe(1);
  phone.deliver(planned());
  await expect.element(page.getByText('Nothing scheduled yet.')).toBeVisible();
});

test('an event disappears from the count when it ends, without a message from the server', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  const phone = await open();
  const members = { type: 'community-roster', communityId: 'c', members: [] };
  phone.deliver(listed(), members, planned(event('e', 30_000 - HOUR)));
  await expect.element(button('Events, 1 upcoming')).toBeVisible();
  vi.advanceTimersByTime(60_000);
  await expect.element(button('Events')).toBeVisible();
});

test('the event that the sheet was opened for is shown, though its series was folded', async () => {
  const phone = await open({ focusEventId: 's4' });
  const series = Array.from({ length: 6 }, (_, i) => event(`s${i}`, (i + 1) * 24 * HOUR, { seriesId: 's' }));
  phone.deliver(listed(), planned(...series));
  await userEvent.click(button('Events, 1 upcoming'));
  await expect.element(page.getByText('Event s4')).toBeInViewport();
  await userEvent.click(button('Show only the next one'));
  await expect.element(button('+5 more in this series')).toBeVisible();
  await expect.element(page.getByText('Event s4')).not.toBeInTheDocument();
  phone.deliver(planned(series[0]!, event('s4', -2 * HOUR)));
  await expect.element(page.getByText('That event is no longer on the calendar.')).toBeVisible();
});

test('long descriptions open in full, and don’t push the event asked for out of view', async () => {
  const phone = await open({ focusEventId: 'e5' });
  const description = `${'Bring boots and something warm. '.repeat(18)}Meet at gate 7.`;
  const title = `${'Regatta of the northern harbours '.repeat(3)}(juniors)`;
  const all = Array.from({ length: 9 }, (_, i) => event(`e${i}`, (i + 1) * HOUR, { title, description }));
  phone.deliver(listed(), planned(...all));
  await userEvent.click(button('Events, 9 upcoming'));
  await expect.element(button('Show more').nth(8)).toBeInTheDocument();
  const text = page.getByText(description).nth(5).element();
  const heading = page.getByRole('heading', { name: title }).nth(5);
  await expect.element(heading).toBeInViewport({ ratio: 1 });
  expect(heading.element().scrollHeight).toBeLessThanOrEqual(heading.element().clientHeight);
  const isCut = () => text.parentElement!.clientHeight < text.clientHeight;
  expect(isCut()).toBe(true);
  await userEvent.click(button('Show more').nth(5));
  await expect.poll(isCut).toBe(false);
});

test('an event can be answered and its call joined, and a failed join says why', async () => {
  const phone = await open();
  const live = event('live', -60_000, { live: true, attendees: [{ userId: 'me', rsvp: 'yes' }] });
  phone.deliver(listed(), planned(live));
  await userEvent.click(button('Events, Live now'));
  await userEvent.click(page.getByRole('radio', { name: 'Going' }));
  await userEvent.click(page.getByRole('radio', { name: 'Maybe' }));
  expect(phone.take('community-event-rsvp')).toEqual([{ communityId: 'c', eventId: 'live', rsvp: 'maybe' }]);
  await userEvent.click(button('Join — in progress'));
  await userEvent.click(button('Joining…'));
  await expect
    .poll(() => phone.take('community-event-join'))
    .toEqual([{ communityId: 'c', eventId: 'live' }]);
  phone.deliver({ type: 'auth-ok', self: { id: 'me' }, sessionId: 's2', features: {} });
  await expect
    .poll(() => events.notice.mock.calls)
    .toEqual([['Lost the connection while joining — press Join again']]);
});

test("on a narrow screen, the answers to an event don't break within a word", async () => {
  await page.viewport(206, 457);
  onTestFinished(() => page.viewport(414, 896));
  const phone = await open();
  phone.deliver(listed(), planned(event('soon', HOUR)));
  await userEvent.click(button(/^Events/));
  await expect.element(page.getByRole('radio', { name: 'Going' })).toBeVisible();
  const lines = page
    .getByRole('radio')
    .elements()
    .map((answer) => {
      const words = document.createRange();
      words.selectNodeContents(answer.lastElementChild!.firstChild!);
      return words.getClientRects().length;
    });
  expect(lines).toEqual([1, 1, 1]);
});
