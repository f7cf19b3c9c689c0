import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Community } from '../../vocabulary/community/communities';
import { CommunityRail } from '../community/CommunityRail';
import { Segments, UnreadPill } from './listWidgets';

const tab = (name: string) => page.getByRole('tab', { name, exact: true });

test('counts are capped on the screen and read out in full', async () => {
  const onSelect = vi.fn();
  await render(
    <>
      <UnreadPill count={120} mentions={1} />
      <UnreadPill count={0} mentions={2} />
      <Segments
        label="Friends"
        active="all"
        onSelect={onSelect}
        segments={[
          { key: 'all', label: 'All', count: 0, badge: 0 },
          { key: 'online', label: 'Online', count: 4 },
          { key: 'pending', label: 'Pending', badge: 100 },
        ]}
      />
    </>,
  );
  await expect.element(page.getByRole('img')).toHaveTextContent('@99+');
  await expect.element(page.getByRole('img')).toHaveAccessibleName('120 unread, 1 mention you');
  await expect.element(tab('All, 0')).toHaveTextContent(/^All$/);
  await expect.element(tab('Online, 4')).toHaveTextContent('Online · 4');
  await expect.element(tab('Pending, 100')).toHaveTextContent('Pending99+');
  await tab('All, 0').click();
  expect(onSelect).toHaveBeenCalledExactlyOnceWith('all');
});

test('the rail marks the selected community and those with unread messages, and counts only mentions', async () => {
  const community = (id: string): Community => ({
    id,
    name: id,
    ownerId: 'me',
    channels: [{ id: `${id}-1`, name: 'general', kind: 'text', position: 0 }],
    roles: [],
    myPerms: { community: 0, channels: new Map() },
  });
  const onSelect = vi.fn();
  await render(
    <CommunityRail
      communities={['Boats', 'Design', 'Quiet'].map(community)}
      selectedId="Design"
      channelUnread={new Map([['Boats-1', 3]])}
      channelMentionUnread={
        new Map([
          ['Design-1', 150],
          ['elsewhere', 2],
        ])
      }
      onSelect={onSelect}
      onAdd={() => onSelect('add')}
    />,
  );
  const marker = (name: string) => tab(name).getByTestId('rail-marker');
  await expect.element(marker('Boats')).toHaveStyle({ height: '9px' });
  await expect.element(marker('Design, 150')).toHaveStyle({ height: '40px' });
  await expect.element(marker('Quiet')).not.toBeInTheDocument();
  await expect.element(tab('Design, 150')).toHaveTextContent(/99\+$/);
  await tab('Design, 150').click();
  await page.getByRole('button', { name: 'Join a community' }).click();
  expect(onSelect.mock.calls).toEqual([['Design'], ['add']]);
});
