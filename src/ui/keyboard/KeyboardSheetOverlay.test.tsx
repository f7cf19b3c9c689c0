import type { ReactNode } from 'react';
import { Pressable, TextInput } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { BottomSheet } from '../overlays/BottomSheet';
import { SheetCard } from '../overlays/SheetCard';
import { Text } from '../Text';
import { KeyboardSheetOverlay } from './KeyboardSheetOverlay';

afterEach(() => vi.restoreAllMocks());

test('the sheet stays above a keyboard that covers the page, and a tap above the sheet closes it', async () => {
  const onClose = vi.fn();
  const screen = await render(
    <div style={{ display: 'flex', position: 'fixed', inset: 0 }}>
      <KeyboardSheetOverlay onClose={onClose}>
        <SheetCard title="Join a community">
          <Text>Inside</Text>
        </SheetCard>
      </KeyboardSheetOverlay>
    </div>,
  );
  const inside = screen.getByRole('dialog', { name: 'Join a community' }).getByText('Inside');
  const gap = () => Math.round(window.innerHeight - inside.element().getBoundingClientRect().bottom);
  await expect.poll(gap).toBe(33);

  const full = window.visualViewport!.height;
  vi.spyOn(window.visualViewport!, 'height', 'get').mockReturnValue(full - 300);
  window.visualViewport!.dispatchEvent(new Event('resize'));
  await expect.poll(gap).toBe(333);

  await inside.click();
  expect(onClose).not.toHaveBeenCalled();
  await screen.getByTestId('keyboard-sheet-backdrop').click({ position: { x: 50, y: 50 } });
  expect(onClose).toHaveBeenCalledTimes(1);
});

test('the focus stays within the sheet, and returns to where it was afterwards', async () => {
  const page = (open: boolean, field?: ReactNode) => (
    <>
      <Pressable aria-label="Beneath" />
      {open && (
        <KeyboardSheetOverlay onClose={() => {}}>
          {field}
          <Pressable aria-label="First" />
          <Pressable aria-label="Last" />
        </KeyboardSheetOverlay>
      )}
    </>
  );
  const screen = await render(page(false));
  const focused = () => document.activeElement?.ariaLabel;
  await userEvent.tab();
  expect(focused()).toBe('Beneath');
  await screen.rerender(page(true));
  const visited: unknown[] = [];
  for (let i = 0; i < 3; i++) {
    await userEvent.tab();
    visited.push(focused());
  }
  await userEvent.tab({ shift: true });
  expect([...visited, focused()]).toEqual(['First', 'Last', 'First', 'Last']);
  await screen.rerender(page(false));
  expect(focused()).toBe('Beneath');

  await screen.rerender(page(true, <TextInput autoFocus aria-label="Code" />));
  expect(focused()).toBe('Code');
  await screen.rerender(page(false));
  expect(focused()).toBe('Beneath');
});

test('when the focused field disappears, the sheet gets the focus, also within another sheet', async () => {
  const sheet = (step: ReactNode) => (
    <BottomSheet onClose={() => {}} accessibilityLabel="Around">
      <KeyboardSheetOverlay onClose={() => {}}>
        <SheetCard title="Report Ben">{step}</SheetCard>
      </KeyboardSheetOverlay>
    </BottomSheet>
  );
  const screen = await render(sheet(<TextInput key="form" autoFocus aria-label="Reason" />));
  await expect.element(screen.getByLabelText('Reason')).toHaveFocus();
  await screen.rerender(sheet(<Text key="thanks">Thanks</Text>));
  await expect.element(screen.getByRole('dialog', { name: 'Report Ben' })).toHaveFocus();
});
