import type { ViewStyle } from 'react-native';

/** A finger that rests on a message opens its actions, where the browser would select a word. */
export const heldByFinger = (
  matchMedia('(pointer: coarse)').matches ? { userSelect: 'none' } : null
) as ViewStyle | null;

interface MenuEvent {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

/** The right mouse button and the menu key open the actions as well; on selected text the menu is the browser's. */
export const onMenuKey = (open: (() => void) | undefined): object =>
  open
    ? {
        onContextMenu: (event: MenuEvent) => {
          if (event.defaultPrevented || getSelection()?.isCollapsed === false) return;
          event.preventDefault();
          open();
        },
      }
    : {};
