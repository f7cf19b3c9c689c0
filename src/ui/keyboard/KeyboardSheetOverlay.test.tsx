import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { Text } from '../Text';
import { KeyboardSheetOverlay } from './KeyboardSheetOverlay';

afterEach(() => vi.restoreAllMocks());

test('the sheet rides above a keyboard that covers the page, and a tap above it closes it', async () => {
  const onClose = vi.fn();
  const screen = await render(
    <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
      <KeyboardSheetOverlay onClose={onClose}>
        <Text>Inside</Text>
      </KeyboardSheetOverlay>
    </div>,
  );
  const inside = screen.getByText('Inside');
  const gap = () => Math.round(window.innerHeight - inside.element().getBoundingClientRect().bottom);
  await expect.poll(gap).toBe(16);

  const full = window.visualViewport!.height;
  vi.spyOn(window.visualViewport!, 'height', 'get').mockReturnValue(full - 300);
  window.visualViewport!.dispatchEvent(new Event('resize'));
  await expect.poll(gap).toBe(316);

  await inside.click();
  expect(onClose).not.toHaveBeenCalled();
  await screen.getByTestId('keyboard-sheet-backdrop').click({ position: { x: 50, y: 50 } });
  expect(onClose).toHaveBeenCalledTimes(1);
});
