import { expect, test, vi } from 'vitest';
import { createDialogs } from './dialogs';

test('alerts wait for one another, and each ends once', () => {
  const dialogs = createDialogs();
  const heard = vi.fn();
  dialogs.subscribe(heard);
  const remove = vi.fn(() => dialogs.alert('Removed'));
  const onDismiss = vi.fn();
  dialogs.alert(
    'Remove?',
    '',
    [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Remove', onPress: remove },
    ],
    {
      cancelable: true,
      onDismiss,
    },
  );
  dialogs.alert('Second', 'text', [], { cancelable: true, onDismiss });

  const first = dialogs.get()!;
  dialogs.press(first.id, 1);
  dialogs.press(first.id, 1);
  dialogs.dismiss(first.id);
  expect(remove).toHaveBeenCalledTimes(1);
  expect(onDismiss).not.toHaveBeenCalled();

  expect(dialogs.get()).toMatchObject({ title: 'Second', buttons: [{ text: 'OK' }] });
  dialogs.dismiss(dialogs.get()!.id);
  expect(onDismiss).toHaveBeenCalledTimes(1);

  const last = dialogs.get()!;
  expect(last.title).toBe('Removed');
  dialogs.dismiss(last.id);
  expect(dialogs.get(), 'not cancelable').toBe(last);
  dialogs.press(last.id, 0);
  expect(dialogs.get()).toBeNull();
  expect(heard).toHaveBeenCalledTimes(6);
});

test('alerts that were put aside wait until they are brought back, and may be taken back meanwhile', () => {
  const dialogs = createDialogs();
  dialogs.alert('Remove?');
  const takeBack = dialogs.alert('Link this device?');
  const bringBack = dialogs.putAside();
  expect(dialogs.get()).toBeNull();
  dialogs.alert('Microphone');
  expect(dialogs.get()?.title).toBe('Microphone');
  dialogs.press(dialogs.get()!.id, 0);
  takeBack();
  bringBack();
  expect(dialogs.get()?.title).toBe('Remove?');
  dialogs.press(dialogs.get()!.id, 0);
  expect(dialogs.get()).toBeNull();
});
