import { useSyncExternalStore } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { type CommunitySync, createCommunitySync } from '../../../gateway/community/sync';
import { createGatewayChannel } from '../../../gateway/line/channel';
import { type InviteContext, InviteProvider } from '../../community/inviteContext';
import { InviteEmbed } from './InviteEmbed';

const MINUTE = 60_000;
const openCommunity = vi.fn();
let sent: string[];
let sync: CommunitySync;

beforeEach(() => {
  vi.useFakeTimers({
    now: 1_000_000,
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  });
  sent = [];
  sync = createCommunitySync({
    ...createGatewayChannel(),
    send: ({ type }) => sent.push(type) > 0,
    selfId: () => 'me',
    blockedIds: () => new Set(),
    isLive: () => true,
  });
});
afterEach(() => {
  sync.dispose();
  vi.useRealTimers();
});

const answer = (more: object) => sync.handle({ type: 'community-invite-info', code: 'X', ...more });
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const button = (name: string) => page.getByRole('button', { name });

function Cards({ member = false }: { member?: boolean }) {
  const api = useSyncExternalStore(sync.subscribe, () => sync.api);
  const { inviteInfoByCode, ensureInvitePreview, peekInvite, acceptCommunityInvite } = api;
  const invite: InviteContext = {
    inviteBase: '',
    inviteInfoByCode,
    ensureInvitePreview,
    peekInvite,
    acceptCommunityInvite,
    isMember: () => member,
    openCommunity,
  };
  return (
    <InviteProvider value={invite}>
      <InviteEmbed code="X" />
      <InviteEmbed code="X" />
    </InviteProvider>
  );
}

test('an invite that gets no response is requested again, by itself and by hand', async () => {
  await render(<Cards />);
  await expect.element(page.getByText('Resolving invite…').first()).toBeVisible();
  expect(sent).toEqual(['community-invite-peek']);
  await pass(8020);
  await expect.element(page.getByText("Couldn't load this invite").first()).toBeVisible();
  expect(sent).toHaveLength(2);

  await button('Try loading the invite again').first().click();
  expect(sent).toHaveLength(3);
  expect(page.getByText('Resolving invite…').elements()).toHaveLength(1);
  answer({ valid: true, name: 'Garden', memberCount: 1 });
  await expect.element(page.getByText('1 member').first()).toBeVisible();
  expect(page.getByText('Garden').elements()).toHaveLength(2);
});

test('joining is requested once, and opens the community afterwards', async () => {
  answer({ valid: true, name: 'Garden', communityId: 'g' });
  const screen = await render(<Cards />);
  const join = button('Join Garden').first();
  await join.click();
  await join.click({ force: true });
  await expect.element(join).toHaveTextContent('Joining…');
  expect(sent).toEqual(['community-invite-accept']);
  await pass(2500);
  await expect.element(join).toHaveTextContent('Join');

  await screen.rerender(<Cards member />);
  await expect.element(page.getByText("YOU'RE A MEMBER OF").first()).toBeVisible();
  await button('Joined, open Garden').first().click();
  expect(openCommunity).toHaveBeenCalledExactlyOnceWith('g');
});

test('after a person was removed from a community, an older invite card no longer offers to join', async () => {
  const community = { id: 'g', name: 'Garden', kind: 'social', ownerId: 'ann', channels: [], roles: [] };
  sync.handle({ type: 'community-list', communities: [{ ...community, myPerms: { community: 1 } }] });
  answer({ valid: true, name: 'Garden', communityId: 'g' });
  await render(<Cards />);
  await expect.element(button('Join Garden').first()).toBeVisible();
  sync.handle({ type: 'community-removed', communityId: 'g' });
  await expect.element(button('Join Garden')).not.toBeInTheDocument();
  expect(sent).toEqual(['community-invite-peek']);
  answer({ valid: false, reason: 'banned', communityId: 'g' });
  await expect.element(page.getByText("You're banned from this community").first()).toBeVisible();
});

test('a lockout counts down, and its end is checked with the server', async () => {
  answer({ valid: false, reason: 'locked-out', lockedUntil: Date.now() + 90 * MINUTE });
  await render(<Cards />);
  const text = (left: string) => page.getByText(`You can rejoin in ${left}`).first();
  await expect.element(text('2 hours')).toBeVisible();
  const passMinutes = (n: number) => {
    vi.setSystemTime(Date.now() + (n - 1) * MINUTE);
    return pass(MINUTE);
  };
  await passMinutes(31);
  await expect.element(text('59 minutes')).toBeVisible();
  expect(sent).toEqual([]);
  await passMinutes(59);
  expect(sent).toEqual(['community-invite-peek']);
});
