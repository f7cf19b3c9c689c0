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
