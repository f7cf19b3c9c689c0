import { expect, test, vi } from 'vitest';
import { type AlertButton, alertBackOptions } from './alert';

test('dismissing an alert runs its cancel button', () => {
  const onPress = vi.fn();
  const cancel: AlertButton = { text: 'Cancel', style: 'cancel', onPress };
  const other: AlertButton = { text: 'Other', onPress: () => {} };

  alertBackOptions([other, cancel]).onDismiss?.();
  alertBackOptions([other, other, other, cancel]).onDismiss?.();
  expect(onPress).toHaveBeenCalledTimes(2);
  for (const buttons of [undefined, [{ ...cancel, onPress: undefined }, other]]) {
    expect(alertBackOptions(buttons)).toEqual({ cancelable: true });
  }
});
