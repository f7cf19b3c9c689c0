import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useGatewayValue } from '../../phone/useGatewayValue';
import type { Channel, Community } from '../../vocabulary/community/communities';
import { PERM } from '../../vocabulary/community/permissions';
import { openPhone } from '../messages/conversations/doubles/phone';
import { ChannelScreen } from './ChannelScreen';

const channel: Channel = { id: 'h', name: 'harbour', kind: 'text', position: 1, private: true };
const weather = {
  botId: 'w',
  name: 'Weather',
  permissions: PERM.VIEW,
  channelIds: ['h'],
  commandChannelIds: ['h'],
  commands: [{ name: 'forecast', description: 'Tomorrow' }],
};
const community = {
  id: 'c',
  name: 'Club',
  ownerId: 'ann',
  channels: [channel],
  roles: [],
  bots: [weather],
  myPerms: { community: 0, channels: { h: PERM.POST | PERM.ADD_REACTIONS } },
};
const place = { communityId: 'c', channelId: 'h' };
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

/** Shows `fallback` once the gateway has lost the community, as the shell does for a moment. */
function Room({ gateway, fallback }: { gateway: MobileGateway; fallback?: Community }) {
  const shown = useGatewayValue(gateway, (g) => g.communities.all.get('c')) ?? fallback;
  if (!shown) return null;
  const nothing = () => {};
  return (
    <ChannelScreen
      community={shown}
      channel={channel}
      selfUserId="me"
      gateway={gateway}
      onBack={nothing}
      onOpenProfile={nothing}
    />
  );
}

const message = { id: '1', ts: 1, ...place, fromUserId: 'ann', body: 'Wind is coming' };
const history = { type: 'channel-history', ...place, messages: [message], hasMore: false };

afterEach(() => void vi.unstubAllGlobals());

test('until the rights are known, the person may write but not moderate', async () => {
  const fallback: Community = { ...community, myPerms: { community: 0, channels: new Map() } };
  const phone = await openPhone((gateway) => <Room gateway={gateway} fallback={fallback} />);
  phone.deliver(history);
  const offered = async () => {
    await userEvent.click(page.getByText('Wind is coming'), { button: 'right' });
    const actions = page.getByTestId(/^msg-action-/);
    await expect.element(actions.first()).toBeVisible();
    const keys = actions
      .elements()
      .map((row) => row.getAttribute('data-testid')?.slice('msg-action-'.length));
    await userEvent.keyboard('{Escape}');
    return keys.filter((key) => key === 'reply' || key === 'pin' || key === 'delete');
  };
  await expect.element(page.getByRole('textbox')).toBeVisible();
  expect(await offered()).toEqual(['reply']);
  const withRights = (mask: number) => ({
    type: 'community-upsert',
    community: { ...community, myPerms: { community: 0, channels: { h: mask } } },
  });
  phone.deliver(withRights(PERM.MANAGE_MESSAGES));
  await expect.element(page.getByText(/^You don't have permission/)).toBeVisible();
  expect(await offered()).toEqual(['pin', 'delete']);
});

test('a channel opened before its community’s roster loads the names of its members, and runs bot commands', async () => {
  const phone = await openPhone((gateway) => <Room gateway={gateway} />);
  phone.deliver({ type: 'community-list', communities: [community] });
  await expect.element(page.getByRole('textbox')).toBeVisible();
  expect(phone.take('channel-history-req')).toEqual([place]);
  expect(phone.take('community-roster-req')).toEqual([{ communityId: 'c' }]);
  phone.deliver(history);
  await expect.element(page.getByText('Someone')).toBeVisible();
  const ann = { userId: 'ann', displayName: 'Ann', discriminator: '1', status: 'online', roleIds: [] };
  phone.deliver({ type: 'community-roster', communityId: 'c', members: [ann] });
  await expect.element(page.getByText('Ann', { exact: true })).toBeVisible();

  await userEvent.fill(page.getByRole('textbox'), '/forecast');
  expect(phone.take('command-recents-req')).toEqual([place]);
  await userEvent.click(button('Send'));
  await expect
    .poll(() => phone.take('command-invoke'))
    .toMatchObject([{ ...place, botId: 'w', command: 'forecast', options: [] }]);
  await userEvent.fill(page.getByRole('textbox'), 'Thanks');
  await userEvent.click(button('Send'));
  expect(phone.take('channel-send')).toMatchObject([{ ...place, body: 'Thanks' }]);
});

test('the header says how long messages are kept, and nothing if they are kept for ever', async () => {
  const phone = await openPhone((gateway) => <Room gateway={gateway} />);
  phone.deliver({ type: 'community-list', communities: [{ ...community, channelRetentionDays: 365 }] });
  const note = page.getByRole('img', { name: 'Messages older than 1 year are deleted automatically' });
  await expect.element(note).toBeVisible();
  phone.deliver({ type: 'community-upsert', community: { ...community, channelRetentionDays: null } });
  await expect.element(page.getByTestId('channel-retention')).not.toBeInTheDocument();
});
