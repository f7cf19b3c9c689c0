import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { startTestPhone } from '../../../phone/doubles/phone';
import { KeptPlaces } from '../../controls/keptPlace';
import { SearchScreen } from './SearchScreen';

test('the first search is sent at once, later ones when the person pauses typing', async () => {
  const { phone, sockets, clock, signIn, deliver } = await startTestPhone();
  await signIn();
  const cleo = { userId: 'cleo', displayName: 'Cleo', discriminator: '0001', status: 'online' };
  deliver({ type: 'group-upsert', group: { id: 'g', name: 'Crew', ownerId: 'me', members: [cleo] } });
  const { gateway } = phone;
  const onOpenHit = vi.fn();
  const screen = (
    <KeptPlaces value={new Map()}>
      <View style={{ height: 800 }}>
        <SearchScreen gateway={gateway} selfUserId="me" onBack={() => {}} onOpenHit={onOpenHit} />
      </View>
    </KeptPlaces>
  );
  const shown = await render(screen);
  const field = page.getByRole('textbox', { name: 'Search all messages' });
  const asked = () =>
    sockets.sockets
      .flatMap(({ frames }) => frames.filter(({ type }) => type === 'message-search-req'))
      .map((frame) => frame.query);
  await expect.element(field).toHaveFocus();

  await userEvent.keyboard('b');
  await expect.element(page.getByText(/^Keep typing/)).toBeVisible();
  await userEvent.keyboard('oat ');
  await expect.element(page.getByText('Searching…')).toBeVisible();
  await expect.poll(asked).toEqual(['bo', 'boat']);

  const hit = { fromId: 'me', ts: 1, body: 'The **boat**' };
  deliver({
    type: 'message-search-result',
    query: 'boat',
    truncated: false,
    hits: [
      { ...hit, conv: 'group:g', messageId: '1' },
      { ...hit, conv: 'chan:x', messageId: '2', body: '[My map](https://boat.example)' },
      { ...hit, conv: 'group:g', messageId: '3', fromId: 'cleo', body: 'My boat' },
    ],
  });
  await expect.element(page.getByText("Can't open — not among your conversations")).toBeVisible();
  await expect
    .element(
      page.getByRole('button', { name: /^You in Channel: \[My map\]\(https:\/\/boat.example\) — can't/ }),
    )
    .toBeDisabled();
  await expect.poll(() => document.querySelector('body > [aria-live]')?.textContent).toBe('3 messages found');
  const found = page.getByRole('button', { name: 'You in Crew: The **boat**' });
  await found.click();
  expect(gateway.chat({ kind: 'group', id: 'g' }).history.landOnId).toBe('1');
  expect(onOpenHit.mock.calls).toEqual([['group:g']]);
  // The conversation covers the search, and the person comes back for the next message.
  await shown.unmount();
  await render(screen);
  await expect.element(found).toHaveFocus();

  await expect.element(page.getByRole('button', { name: 'Cleo in Crew: My boat' })).toBeVisible();
  const blocked = [{ userId: 'cleo', displayName: 'Cleo', username: 'Cleo#0001' }];
  deliver({ type: 'friend-list', friends: [], incoming: [], outgoing: [], blocked });
  await expect.element(page.getByRole('button', { name: 'Blocked message in Crew' })).toBeVisible();
  expect(page.getByText(/Cleo|My boat/).elements()).toEqual([]);

  sockets.last().drop();
  await field.fill('sail');
  const retry = page.getByRole('button', { name: 'Try the search again' });
  await expect
    .poll(async () => {
      await clock.advance(10_000);
      return retry.query();
    })
    .not.toBeNull();
  await signIn();
  await expect.poll(asked).toEqual(['bo', 'boat', 'sail']);
});

test('short messages from many conversations can all be reached, and who then types on keeps the keyboard', async () => {
  const { phone, signIn, deliver } = await startTestPhone();
  await signIn();
  await render(
    <View style={{ height: 800 }}>
      <SearchScreen gateway={phone.gateway} selfUserId="me" onBack={() => {}} onOpenHit={() => {}} />
    </View>,
  );
  const field = page.getByRole('textbox', { name: 'Search all messages' });
  await field.fill('boat');
  const hits = Array.from({ length: 100 }, (_, i) => {
    deliver({ type: 'group-upsert', group: { id: `g${i}`, name: `Crew ${i}`, ownerId: 'me', members: [] } });
    return { conv: `group:g${i}`, messageId: `${i}`, fromId: 'me', ts: 100 - i, body: `Boat ${i}` };
  });
  deliver({ type: 'message-search-result', query: 'boat', truncated: false, hits });
  await expect.element(page.getByText('Boat 0', { exact: true })).toBeInViewport();
  const list = [...document.querySelectorAll('div')].find(({ scrollHeight }) => scrollHeight > 3000)!;
  await expect
    .poll(() => {
      list.scrollTop += 400;
      return page.getByText('Boat 99', { exact: true }).query()?.getBoundingClientRect().top;
    })
    .toBeLessThan(800);
  await field.click();
  const scrollsBack = new Promise((done) => list.addEventListener('scroll', done, { once: true }));
  await userEvent.keyboard('s');
  await scrollsBack;
  await expect.element(field).toHaveFocus();
});
