import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PermissionOnboardingScreen } from './Onboarding';

test('permissions are asked one after another, and may be refused', async () => {
  const asked: string[] = [];
  // Other tests in this browser may have allowed them.
  vi.spyOn(Notification, 'permission', 'get').mockReturnValue('default');
  vi.spyOn(Notification, 'requestPermission').mockImplementation(async () => {
    asked.push('notifications');
    return 'denied';
  });
  vi.spyOn(navigator.permissions, 'query').mockRejectedValue(new Error('not told'));
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async (wanted) => {
    asked.push(Object.keys(wanted!).join());
    return new MediaStream();
  });
  const onDone = vi.fn();
  await render(<PermissionOnboardingScreen onDone={onDone} />);
  await page.getByRole('button', { name: 'Allow permissions' }).click();
  await expect.poll(() => page.getByRole('img', { name: 'Allowed' }).elements().length).toBe(2);
  // Offered only where the phone can ring while the app is closed.
  expect(page.getByText('Full-screen calls').elements()).toEqual([]);
  expect(asked).toEqual(['notifications', 'audio', 'video']);
  await expect.element(page.getByRole('button', { name: 'Allow permissions' })).toBeVisible();
  await expect.element(page.getByText(/^Not allowed: notifications\..*browser's settings\.$/)).toBeVisible();
  expect(onDone).not.toHaveBeenCalled();
  await page.getByRole('button', { name: 'Continue' }).click();
  expect(onDone).toHaveBeenCalledOnce();
});
