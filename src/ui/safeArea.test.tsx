import { afterEach, expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useSafeInsets } from './safeArea';

const setInsets = (insets: object) =>
  (cdp() as unknown as { send(method: string, params: object): Promise<void> }).send(
    'Emulation.setSafeAreaInsetsOverride',
    { insets },
  );

afterEach(() => setInsets({}));

const Insets = () => JSON.stringify(useSafeInsets());

test('insets that change without a resize are noticed, also when two opposite ones swap', async () => {
  const screen = await render(<Insets />);
  await setInsets({ top: 30, bottom: 48 });
  await expect.poll(() => screen.container.textContent).toBe('{"top":30,"right":0,"bottom":48,"left":0}');
  await setInsets({ top: 48, bottom: 30 });
  await expect.poll(() => screen.container.textContent).toBe('{"top":48,"right":0,"bottom":30,"left":0}');
});
