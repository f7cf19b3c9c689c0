import { Activity } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { createStore } from '../../state/store';
import { Icon } from '../Icon';
import { ServerContext } from '../serverContext';
import { Avatar } from './Avatar';
import { IconButton } from './IconButton';
import { SearchField } from './SearchField';
import { SettingsAction } from './settings/SettingsAction';
import { SettingsItemRow } from './settings/SettingsItemRow';
import { SettingsSegmented } from './settings/SettingsSegmented';
import { SettingsToggle } from './settings/SettingsToggle';
import { SettingsValue } from './settings/SettingsValue';

test('an icon uses its solid form if it has one', async () => {
  const drawn = async (icon: React.ReactElement) => (await render(icon)).container.innerHTML;
  expect(await drawn(<Icon name="home" filled />)).not.toBe(await drawn(<Icon name="home" />));
  expect(await drawn(<Icon name="bell" filled />)).toBe(await drawn(<Icon name="bell" />));
});

test('an icon button reads out its count and hint, and its touch area is larger than its circle', async () => {
  const onPress = vi.fn();
  await render(
    <div style={{ padding: 50 }}>
      <IconButton
        name="chat"
        accessibilityLabel="Messages"
        accessibilityHint="Opens the list"
        badge={120}
        badgeMentions={1}
        onPress={onPress}
      />
    </div>,
  );
  const button = page.getByRole('button', { name: 'Messages, 120 unread, 1 mention you' });
  await expect.element(button).toHaveAccessibleDescription('Opens the list');
  await expect.element(page.getByText('@99+')).toBeVisible();
  const { left, top } = button.element().getBoundingClientRect();
  for (const beyond of [5, 8]) {
    const hit = document.elementFromPoint(left - beyond, top + 18);
    if (hit instanceof HTMLElement) hit.click();
  }
  expect(onPress).toHaveBeenCalledOnce();
});

test('the search key leaves the focus in a field that keeps it', async () => {
  const onSubmit = vi.fn();
  await render(
    <SearchField value="" placeholder="Search" onChange={vi.fn()} onSubmit={onSubmit} staysFocused />,
  );
  const field = page.getByLabelText('Search');
  await field.click();
  await userEvent.keyboard('{Enter}');
  expect(onSubmit).toHaveBeenCalledOnce();
  await expect.element(field).toHaveFocus();
});

test('a switch row can be toggled with the keyboard', async () => {
  const onChange = vi.fn();
  const row = (disabled: boolean) => (
    <SettingsToggle label="Sounds" hint="For calls" value onChange={onChange} disabled={disabled} />
  );
  const screen = await render(row(false));
  const toggle = page.getByRole('switch', { name: 'Sounds' });
  await expect.element(toggle).toBeChecked();
  await expect.element(toggle).toHaveAccessibleDescription('For calls');
  await userEvent.keyboard('{Tab} ');
  await userEvent.keyboard('{Enter}');
  await toggle.click();
  expect(onChange.mock.calls).toEqual([[false], [false], [false]]);
  // The switch drawn in the row can't be focused itself.
  await userEvent.keyboard('{Tab}');
  expect(document.activeElement).toBe(document.body);

  await screen.rerender(row(true));
  await toggle.click({ force: true });
  expect(onChange).toHaveBeenCalledTimes(3);
});

test('a switch has a spinner only if its change takes long', async () => {
  await render(<SettingsToggle label="Sounds" value onItsWay onChange={() => {}} />);
  const spinner = page.getByRole('progressbar');
  expect(spinner.query()).toBeNull();
  await expect.element(spinner).toBeVisible();
});

test('a busy action keeps the focus and ignores presses', async () => {
  const onPress = vi.fn();
  const screen = await render(<SettingsAction label="Check" busy chevron onPress={onPress} />);
  const row = page.getByRole('button', { name: 'Check' });
  await expect.element(row).toBeEnabled();
  await expect.element(row).toHaveAttribute('aria-busy', 'true');
  await expect.element(page.getByRole('progressbar')).toBeInTheDocument();
  await row.click();
  expect(onPress).not.toHaveBeenCalled();
  await screen.rerender(<SettingsAction label="Check" onPress={onPress} />);
  await row.click();
  expect(onPress).toHaveBeenCalledOnce();
});

test('a value row responds to a long press only', async () => {
  const onLongPress = vi.fn();
  await render(<SettingsValue label="Version" value="1.2.3" onLongPress={onLongPress} />);
  const value = page.getByText('1.2.3');
  await value.click();
  await value.click({ delay: 500 });
  expect(onLongPress).not.toHaveBeenCalled();
  await value.click({ delay: 1000 });
  expect(onLongPress).toHaveBeenCalledOnce();
});

test.each([{}, { valueTone: 'warn' }] as const)(
  'a value is readable in full beside any label, with %o',
  async (tone) => {
    const long = 'Longer than any phone is wide '.repeat(4);
    const state = 'Asked · waiting for an answer';
    await render(
      <div style={{ width: 320 }}>
        <SettingsValue label="Dr. Katharina von Waldenburg" value={state} {...tone} />
        <SettingsValue label={long} value="Off" {...tone} />
      </div>,
    );
    for (const value of [state, 'Off']) {
      const element = page.getByText(value, { exact: true }).element();
      expect(element.scrollWidth).toBeLessThanOrEqual(element.clientWidth);
      expect(element.getBoundingClientRect().right).toBeLessThanOrEqual(320);
    }
  },
);

test('a long word, such as an address, is broken and lies in its row in full', async () => {
  const word = 'harbour.'.repeat(8);
  await render(
    <div style={{ width: 320 }}>
      <SettingsValue label="Server address" value={word} />
      <SettingsItemRow title={word} />
    </div>,
  );
  for (const element of page.getByText(word).elements()) {
    const { left, right } = element.getBoundingClientRect();
    expect([left >= 0, right <= 320]).toEqual([true, true]);
  }
});

test('a selected segment can be pressed again', async () => {
  const onChange = vi.fn();
  const options = [
    { value: 'low', label: 'Low' },
    { value: 'high', label: 'High' },
  ] as const;
  await render(<SettingsSegmented label="Quality" options={options} value="high" onChange={onChange} />);
  await expect.element(page.getByRole('radio', { name: 'High' })).toBeChecked();
  for (const name of ['High', 'Low']) await page.getByRole('radio', { name }).click();
  expect(onChange.mock.calls).toEqual([['high'], ['low']]);
});

/** Takes long to render, so that the browser runs other tasks before the whole screen is ready. */
function Slow() {
  const start = performance.now();
  while (performance.now() - start < 10);
  return null;
}

test('a picture that fails while its hidden tab is still rendering is replaced by the initial, too', async () => {
  const tab = (mode: 'hidden' | 'visible') => (
    <Activity mode={mode}>
      <Avatar name="émile" avatarUrl="data:image/png;base64,broken" />
      {['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'].map((key) => (
        <Slow key={key} />
      ))}
    </Activity>
  );
  // Not by `render`, which waits for all of it: React has to render this in slices, as in the app.
  const container = document.body.appendChild(document.createElement('div'));
  const root = createRoot(container);
  root.render(tab('hidden'));
  await expect.poll(() => container.querySelector('img')?.complete).toBe(true);
  root.render(tab('visible'));
  await expect.poll(() => container.querySelector('img')).toBeNull();
  root.unmount();
});

test('a picture that fails is replaced by the initial, and tried again on reconnect or with a new address', async () => {
  const failed = vi.fn();
  const drawn = (side: number) =>
    `data:image/svg+xml;base64,${btoa(`<svg xmlns="http://www.w3.org/2000/svg" width="${side}" height="${side}"/>`)}`;
  const picture = drawn(256);
  const connections = createStore(0);
  const server = { serverUrl: 'wss://own.example', connections, openInvite: () => false };
  const avatar = (avatarUrl: string) => (
    <ServerContext value={server}>
      <Avatar name="émile" avatarUrl={avatarUrl} onImgError={failed} />
    </ServerContext>
  );
  const screen = await render(avatar('data:image/png;base64,broken'));
  await expect.poll(() => failed.mock.calls.length).toBe(1);
  expect(screen.container.querySelector('img')).toBeNull();
  await expect.element(page.getByText('É')).toBeVisible();

  connections.set(1);
  await expect.poll(() => failed.mock.calls.length).toBe(2);
  expect(screen.container.querySelector('img')).toBeNull();

  await screen.rerender(avatar(picture));
  const shown = screen.container.querySelector('img')!;
  expect(shown.src).toBe(picture);
  await expect.element(shown).toBeVisible();
  // Decoded, this picture would take a gigabyte.
  await screen.rerender(avatar(drawn(16_383)));
  await expect.poll(() => failed.mock.calls.length).toBe(3);
  expect(screen.container.querySelector('img')).toBeNull();

  await screen.rerender(avatar('https://elsewhere.example/face.png'));
  expect(screen.container.querySelector('img')).toBeNull();
});
