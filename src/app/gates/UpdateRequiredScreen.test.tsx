import { StrictMode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { SelfUpdateControls, SelfUpdateState } from '../../account/native/selfUpdate';
import type { UpdateCheckResult, UpdateManifest } from '../../account/native/selfUpdateCore';
import { appState } from '../../platform/appState';
import { createFakeAppState } from '../../platform/doubles/appState';
import { links } from '../../platform/links';
import { UpdateBanner, updateBannerVisible } from '../../ui/settings/UpdateBanner';
import { UpdateRequiredScreen } from './UpdateRequiredScreen';

afterEach(() => vi.restoreAllMocks());

const manifest: UpdateManifest = {
  versionName: '2.0',
  versionCode: 2,
  apkUrl: '',
  sha256: '',
  md5: '',
  size: 1,
};
const offline: UpdateCheckResult = { kind: 'failed', cause: 'network', reason: '' };

const controls = (patch: Partial<SelfUpdateControls> = {}) => ({
  state: { phase: 'idle' } as SelfUpdateState,
  available: null,
  waitingForNetwork: false,
  firstSelfInstall: false,
  onCheck: vi.fn(async () => offline),
  onDownload: vi.fn(),
  onInstall: vi.fn(),
  onRetry: vi.fn(),
  onDismiss: vi.fn(),
  onOpenInstallSettings: vi.fn(),
  ...patch,
});

const SIGN_OUT = 'Sign out or use another server';
const onSignOut = vi.fn();

const button = (name: string) => page.getByRole('button', { name, exact: true });
const buttons = () =>
  page
    .getByRole('button')
    .elements()
    .map((one) => one.getAttribute('aria-label') ?? one.textContent);

test.each<[SelfUpdateState, Partial<SelfUpdateControls>, string, string[]]>([
  [{ phase: 'downloading', progress: 0.426 }, {}, 'Downloading update… 43%', []],
  [{ phase: 'available' }, { available: manifest }, 'Update available · v2.0', ['Dismiss', 'Download']],
  [
    { phase: 'ready' },
    { available: manifest, firstSelfInstall: true },
    'Update ready · v2.0',
    ['Dismiss', 'Install', 'Allow installs from this app'],
  ],
  [{ phase: 'error', stage: 'download', message: 'Sorry.' }, {}, 'Sorry.', ['Dismiss', 'Try again']],
  [
    { phase: 'error', stage: 'install', message: 'Sorry.' },
    {},
    'Sorry.',
    ['Dismiss', 'Try again', 'Allow installs from this app'],
  ],
])('the update banner for %o', async (state, patch, text, offered) => {
  await render(<UpdateBanner {...controls({ state, ...patch })} />);
  await expect.element(page.getByText(text)).toBeVisible();
  expect(buttons()).toEqual(offered);
});

test('without a manifest the update banner offers nothing', () => {
  const visible = (phase: 'available' | 'ready' | 'idle' | 'verifying') =>
    updateBannerVisible({ phase }, null);
  expect([visible('available'), visible('ready'), visible('idle'), visible('verifying')]).toEqual([
    false,
    false,
    false,
    true,
  ]);
});

test('a person whose version is refused reads why, checks, and finds the way to the update', async () => {
  const openUrl = vi.spyOn(links, 'openUrl').mockResolvedValue();
  const update = controls();
  const screen = (patch: Partial<SelfUpdateControls> = {}) => (
    <StrictMode>
      <UpdateRequiredScreen
        minVersion="2.0"
        serverUrl="wss://home.example/"
        update={{ ...update, ...patch }}
        onSignOut={onSignOut}
      />
    </StrictMode>
  );
  const { rerender } = await render(screen());
  await expect.element(page.getByText('Rozerivu 2.0 or newer is needed.')).toBeVisible();
  const failure = page.getByText("Couldn't check for the update just now.");
  await expect.element(failure).toBeVisible();
  expect(update.onCheck).toHaveBeenCalledOnce();
  await button('Or download it from the website').click();
  expect(openUrl).toHaveBeenCalledWith('https://home.example');

  await rerender(screen({ state: { phase: 'available' }, available: manifest }));
  expect(buttons()).toEqual(['Dismiss', 'Download', SIGN_OUT]);
  await rerender(screen());
  await expect.element(button('Check for the update')).toBeVisible();
  await expect.element(failure).not.toBeInTheDocument();
});

test('a browser gets the newer version by a reload, and a person can sign out of a server that refuses the app', async () => {
  const onOpen = vi.fn();
  const props = { serverUrl: 'wss://home.example', update: controls(), onSignOut };
  await render(<UpdateRequiredScreen {...props} newerPage={{ label: 'Reload', onOpen }} />);
  expect(buttons()).toEqual(['Reload', SIGN_OUT]);
  await button('Reload').click();
  await button(SIGN_OUT).click();
  expect([onOpen, onSignOut].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  expect(props.update.onCheck).not.toHaveBeenCalled();
});

test('coming back to the app tries a failed check again, and no other', async () => {
  const fake = createFakeAppState();
  vi.spyOn(appState, 'onChange').mockImplementation(fake.onChange);
  let answer = (_: UpdateCheckResult) => {};
  const onCheck = vi.fn(
    () =>
      new Promise<UpdateCheckResult>((resolve) => {
        answer = resolve;
      }),
  );
  const props = { serverUrl: 'wss://home.example', update: controls({ onCheck }), onSignOut };
  await render(<UpdateRequiredScreen {...props} />);
  fake.become('active');
  answer(offline);
  await expect.poll(() => onCheck).toHaveBeenCalledTimes(2);
  answer(offline);
  await expect.element(button('Check for the update')).toBeEnabled();
  fake.become('active');
  expect(onCheck).toHaveBeenCalledTimes(3);
  answer({ kind: 'current', installed: 1, latest: 1 });
  await expect.element(page.getByText('No newer version found yet')).toBeVisible();
  fake.become('active');
  expect(onCheck).toHaveBeenCalledTimes(3);
});
