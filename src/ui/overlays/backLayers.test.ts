import { expect, test, vi } from 'vitest';
import { BACK_LAYER, createBackStack } from './backLayers';

test('a press goes to the highest layer, the newest among equals', () => {
  const stack = createBackStack();
  const pressed: string[] = [];
  const add = (name: keyof typeof BACK_LAYER, as: string = name) =>
    stack.add(BACK_LAYER[name], () => pressed.push(as));

  expect(stack.dispatch()).toBe(false);
  const closeTile = add('focusedTile');
  const closeFirst = add('call', 'first call');
  const closeSecond = add('call', 'second call');
  add('callRoot');
  for (const close of [closeTile, closeSecond, closeSecond, closeFirst]) {
    stack.dispatch();
    close();
  }
  stack.dispatch();
  expect(pressed).toEqual(['focusedTile', 'second call', 'first call', 'first call', 'callRoot']);
  expect(stack.size()).toBe(1);
});

test('a blocked layer swallows the press', () => {
  const stack = createBackStack();
  const below = vi.fn();
  stack.add(BACK_LAYER.thread, below);
  stack.add(BACK_LAYER.authForm, null, () => 'signing up');
  expect(stack.top()).toEqual({ layer: 65, blocked: true, label: 'signing up' });
  expect(stack.dispatch()).toBe(true);
  expect(below).not.toHaveBeenCalled();
});
