type Feels = 'pointerdown' | 'touchmove' | 'touchend' | 'scroll' | 'click';

/** The centre of an element, on the screen. */
export function middleOf(element: Element): readonly [x: number, y: number] {
  const { x, y, width, height } = element.getBoundingClientRect();
  return [x + width / 2, y + height / 2];
}

/** Sends an event of a finger to whatever is at that place, without waiting until it can be pressed. */
function send([clientX, clientY]: readonly [number, number], type: Feels, at?: number): void {
  const touched = { bubbles: true, cancelable: true, pointerType: 'touch', clientX, clientY };
  // React Native's scrollers read the touches that are left.
  const event = Object.assign(new PointerEvent(type, touched), { touches: [] });
  if (at !== undefined) Object.defineProperty(event, 'timeStamp', { value: at });
  document.elementFromPoint(clientX, clientY)?.dispatchEvent(event);
}

/** Sends events of a finger one after another, all at the same place. */
export function touch(place: readonly [number, number], ...types: Feels[]): void {
  for (const type of types) send(place, type);
}

/** `at` is when the finger came down, for a tap that the page handles late. */
export function tap(place: readonly [number, number], at?: number): void {
  send(place, 'pointerdown', at);
  send(place, 'click', at && at + 70);
}
