import { expect, test } from 'vitest';
import type { Keyguard } from '../../platform/native/keyguard';
import { createKeyguardBridge } from './keyguardBridge';

test('a phone without the module reads as unlocked and unmeasured', async () => {
  const bridge = createKeyguardBridge(null);
  bridge.moveAppToBack({ clearShowWhenLocked: true });
  bridge.setShowOverLockScreen(true);
  bridge.addKeyguardListener(() => {}).remove();
  expect([
    bridge.isKeyguardLocked(),
    bridge.canSetShowOverLockScreen(),
    bridge.canMeasureImeHeight(),
  ]).toEqual([false, false, false]);
  expect(await bridge.measureImeHeight()).toBe(-1);
});

test('a height that fails to be measured is -1', async () => {
  const native: Keyguard = {
    isLocked: () => true,
    onChange: () => () => {},
    moveToBack: () => {},
    imeHeight: () => Promise.reject(new Error('no window')),
  };
  const bridge = createKeyguardBridge(native);
  expect([bridge.isKeyguardLocked(), bridge.canMeasureImeHeight(), await bridge.measureImeHeight()]).toEqual([
    true,
    true,
    -1,
  ]);
});
