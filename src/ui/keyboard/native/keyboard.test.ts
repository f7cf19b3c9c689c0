import { beforeEach, expect, test } from 'vitest';
import { createFakeClock } from '../../../platform/doubles/clock';
import type { KeyboardHost } from '../host';
import { startKeyboardDriver } from './driver';
import { keyboardReconcileAction } from './reconcile';
import { KeyboardRestore, type RestoreField } from './restore';

test.each([
  // edge, heights, visible flags, window heights
  ['show', [0, -300], [true, true], [-1, -1], 'wait'],
  ['hide', [0, 0], [true, false], [0, 0], 'wait'],
  ['show', [-300, -300], [false, false], [-1, -1], 'none'],
  ['hide', [-300, -300], [false, false], [-1, -1], 'zero'],
  ['resume', [0, 0], [true, true], [0, -1], 'dismiss'],
  ['hide', [0, 0], [true, true], [-1, -1], 'none'],
  ['hide', [0, 0], [false, false], [20, 0], 'wait'],
  ['hide', [-300, -300], [true, true], [0, 0], 'zero'],
  ['show', [0, 0], [false, false], [280, 280], 'lift'],
  ['resume', [-300, -300], [false, false], [300, 300], 'none'],
] as const)('%s with heights %j, flags %j and window %j: %s', (edge, height, visible, ime, action) => {
  const [before, after] = height;
  const [measuredBefore, measuredAfter] = visible;
  const [imeBefore, imeAfter] = ime;
  const samples = { edge, before, after, measuredBefore, measuredAfter, imeBefore, imeAfter };
  expect(keyboardReconcileAction(samples)).toBe(action);
});

/** A phone with one composer, whose keyboard opens and closes with the focus. */
function createPhone() {
  const clock = createFakeClock();
  const input = { name: 'composer' };
  const phone = {
    input,
    log: [] as string[],
    state: 'active',
    locked: false,
    layer: undefined as number | undefined,
    ime: -1,
    height: 0,
    visible: false,
    focused: null as object | null,
    show: () => {},
    turn: (_state: string) => {},
    field: {
      ref: { current: input },
      key: { current: 'me|dm:a' },
      blocked: { current: false },
    } as RestoreField,
  };
  const host: KeyboardHost = {
    needsRestore: true,
    height: () => phone.height,
    onHeight: () => () => {},
    isVisible: () => phone.visible,
    dismiss: () => {
      phone.height = 0;
      phone.visible = false;
      phone.focused = null;
    },
    onShown: (listener) => {
      phone.show = () => listener(-phone.height);
      return () => {};
    },
    onHidden: () => () => {},
    focusedInput: () => phone.focused,
    focus: (target) => {
      phone.focused = target;
    },
    blur: () => {
      phone.focused = null;
    },
  };
  const log = { info: (line: string) => void phone.log.push(line) };
  const restore = new KeyboardRestore({
    host,
    log,
    isActive: () => phone.state === 'active',
    isLocked: () => phone.locked,
    topBackLayer: () => phone.layer,
    composerLayer: 25,
  });
  const stop = startKeyboardDriver({
    host,
    restore,
    clock,
    log,
    appState: {
      current: () => phone.state,
      onChange: (listener) => {
        phone.turn = (state) => {
          phone.state = state;
          listener(state);
        };
        return () => {};
      },
    },
    keyguard: {
      isKeyguardLocked: () => phone.locked,
      canMeasureImeHeight: () => true,
      measureImeHeight: async () => phone.ime,
    },
  });
  const openKeyboard = () => {
    phone.focused = input;
    phone.height = -300;
    phone.visible = true;
  };
  return { phone, clock, restore, stop, openKeyboard };
}

let it: ReturnType<typeof createPhone>;
beforeEach(() => {
  it = createPhone();
});

test('the composer has its keyboard back soon after the app returns', async () => {
  const { phone, clock, restore, openKeyboard } = it;
  restore.register(phone.field);
  openKeyboard();
  phone.turn('background');
  expect([phone.height, phone.focused]).toEqual([0, null]);
  phone.turn('active');
  await clock.advance(249);
  expect(phone.focused).toBe(null);
  await clock.advance(5000);
  expect(phone.focused).toBe(phone.input);
  expect(phone.log).toEqual([
    '[kbrestore] background: remember (keyboard 300dp)',
    '[kbrestore] focus (early)',
  ]);
});

test('a composer that was focused without a keyboard is not focused again', async () => {
  const { phone, clock, restore } = it;
  restore.register(phone.field);
  phone.focused = phone.input;
  phone.turn('background');
  phone.turn('active');
  await clock.advance(5000);
  expect([phone.focused, phone.log]).toEqual([null, ['[kbrestore] background: forget (keyboard 0dp)']]);
});

test('a composer mounted anew after the unlock is recognised by its key', async () => {
  const { phone, clock, restore, openKeyboard } = it;
  const leave = restore.register(phone.field);
  openKeyboard();
  phone.locked = true;
  leave();
  phone.turn('background');
  phone.locked = false;
  phone.turn('active');
  await clock.advance(300);
  const input = { name: 'new composer' };
  restore.register({ ...phone.field, ref: { current: input } });
  // The system still reports the unmounted input as focused.
  phone.focused = phone.input;
  await clock.advance(5000);
  expect(phone.focused).toBe(input);
  expect(phone.log).toEqual([
    '[kbrestore] unmount: remember (keyboard 300dp)',
    '[kbrestore] focus (after none)',
  ]);
});

test("the composer isn't focused if something covers it or another field has the focus", async () => {
  const { phone, clock, restore, openKeyboard } = it;
  const field = { ...phone.field, blocked: { current: false } };
  restore.register(field);
  const comeBack = async (change: () => void) => {
    openKeyboard();
    phone.turn('background');
    phone.turn('active');
    change();
    await clock.advance(5000);
    phone.layer = undefined;
    field.blocked.current = false;
    return phone.log.at(-1);
  };
  const skip = (when: string, rest: string) =>
    `[kbrestore] skip (${when}: active=true locked=false mounted=true ${rest})`;
  expect(await comeBack(() => (phone.layer = 30))).toBe(skip('early', 'blocked=false layer=30 other=false'));
  expect(await comeBack(() => (field.blocked.current = true))).toBe(
    skip('early', 'blocked=true layer=- other=false'),
  );
  expect(await comeBack(() => (phone.focused = {}))).toBe(skip('early', 'blocked=false layer=- other=true'));
  const dismissed = await comeBack(() => {
    phone.visible = true;
    phone.locked = true;
    clock.setTimer(800, () => (phone.locked = false));
  });
  expect(dismissed).toBe(skip('after dismiss', 'blocked=false layer=- other=false'));
});

test('a keyboard that the window shows and the controller misses is logged', async () => {
  const { phone, clock, stop } = it;
  phone.ime = 280;
  phone.show();
  await clock.advance(1000);
  expect(phone.log).toEqual(['[kbreconcile] show: lift (library 0dp, window 280dp)']);
  phone.turn('active');
  stop();
  expect(clock.pending).toBe(0);
});
