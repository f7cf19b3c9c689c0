import { expect, test, vi } from 'vitest';
import { type AlertButton, alertBackOptions } from './alert';

test('leaving an alert runs the cancel button that it shows', () => {
  const onPress = vi.fn();
  const cancel: AlertButton = { text: 'Cancel', style: 'cancel', onPress };
  const other: AlertButton = { text: 'Other', onPress: () => {} };

  alertBackOptions([other, cancel]).onDismiss?.();
  expect(onPress).toHaveBeenCalledOnce();
  for (const buttons of [
    undefined,
    [{ ...cancel, onPress: undefined }, other],
    [other, other, other, cancel],
  ]) {
    expect(alertBackOptions(buttons)).toEqual({ cancelable: true });
  }
});
