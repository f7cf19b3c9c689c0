// Properties that a browser needs and React Native's types do not know; other hosts leave them alone.

/** Has a screen reader add the text of that element to what it says of this one. */
export function describedBy(id: string | false | undefined): object {
  return id ? { 'aria-describedby': id } : {};
}

/** Switches and radio buttons answer the space bar, for which react-native-web only listens on buttons. */
export function pressOnSpace(press: (() => void) | undefined): object {
  if (!press) return {};
  return {
    onKeyDown: (event: { key: string; repeat?: boolean; preventDefault(): void }) => {
      if (event.key !== ' ') return;
      event.preventDefault();
      if (!event.repeat) press();
    },
  };
}

/** For what is pressed beside a text field: the field keeps the focus, and with it the keyboard. */
export const keepsFieldFocus: object = {
  onMouseDown: (event: { preventDefault(): void }) => event.preventDefault(),
};

/** The right mouse button and the menu key do what a long press does. */
export function pressOnMenuKey(press: (() => void) | undefined): object {
  if (!press) return {};
  return {
    onContextMenu: (event: { readonly defaultPrevented: boolean; preventDefault(): void }) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      press();
    },
  };
}
