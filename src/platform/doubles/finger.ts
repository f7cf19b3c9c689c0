type Feels = 'pointerdown' | 'touchmove' | 'click';

/** The centre of an element, on the screen. */
export function middleOf(element: Element): readonly [x: number, y: number] {
  const { x, y, width, height } = element.getBoundingClientRect();
  return [x + width / 2, y + height / 2];
}

/** Sends events of a finger to whatever is at that place, without waiting until it can be pressed. */
export function touch([clientX, clientY]: readonly [number, number], ...types: Feels[]): void {
  for (const type of types) {
    const event = { bubbles: true, cancelable: true, pointerType: 'touch', clientX, clientY };
    document.elementFromPoint(clientX, clientY)?.dispatchEvent(new PointerEvent(type, event));
  }
}

export const tap = (place: readonly [number, number]) => touch(place, 'pointerdown', 'click');
