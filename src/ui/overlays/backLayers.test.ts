import { expect, test, vi } from 'vitest';
import { BACK_LAYER, createBackStack } from './backLayers';

test('back goes to the highest layer, the newest among equals', () => {
  const stack = createBackStack();
  const pressed: string[] = [];
  const add = (name: keyof typeof BACK_LAYER, as: string = name) =>
    stack.add(BACK_LAYER[name], () => pressed.push(as));

  expect(stack.dispatch()).toBe(false);
  const closeScanner = add('scanner');
  const closeFirst = add('thread', 'first thread');
  const closeSecond = add('thread', 'second thread');
  add('callRoot');
  for (const close of [closeScanner, closeSecond, closeSecond, closeFirst]) {
    stack.dispatch();
    close();
  }
  stack.dispatch();
  expect(pressed).toEqual(['scanner', 'second thread', 'first thread', 'first thread', 'callRoot']);
  expect(stack.size()).toBe(1);
});

test('a blocked layer swallows back', () => {
  const stack = createBackStack();
  const below = vi.fn();
  stack.add(BACK_LAYER.thread, below);
  stack.add(BACK_LAYER.authForm, null, () => 'signing up');
  expect(stack.top()).toEqual({ layer: 65, blocked: true, label: 'signing up' });
  expect(stack.dispatch()).toBe(true);
  expect(below).not.toHaveBeenCalled();
});
