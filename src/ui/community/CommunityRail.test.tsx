import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Community } from '../../vocabulary/community/communities';
import { type KeptPlace, KeptPlaces } from '../controls/keptPlace';
import { CommunityRail } from './CommunityRail';

const communities = Array.from(
  { length: 20 },
  (_, i): Community => ({
    id: `c${i}`,
    name: `Club ${i}`,
    kind: 'social',
    ownerId: 'ann',
    channels: [],
    roles: [],
    myPerms: { community: 1, channels: new Map() },
  }),
);

test('the list of communities keeps its scroll position while a channel is open', async () => {
  const places = new Map<string, KeptPlace>();
  const home = (isShown: boolean) => (
    <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
      <KeptPlaces value={places}>
        {isShown && (
          <CommunityRail
            communities={communities}
            selectedId="c19"
            channelUnread={new Map()}
            channelMentionUnread={new Map()}
            onSelect={() => {}}
            onAdd={() => {}}
          />
        )}
      </KeptPlaces>
    </div>
  );
  const screen = await render(home(true));
  const last = page.getByRole('tab', { name: 'Club 19' });
  await expect.element(last).not.toBeInViewport();
  last.element().scrollIntoView();
  // The scroll event comes with the next frame.
  await new Promise(requestAnimationFrame);
  await screen.rerender(home(false));
  await screen.rerender(home(true));
  await expect.element(last).toBeInViewport();
});
