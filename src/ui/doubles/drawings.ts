// Records which components React renders during a test. Import it before anything that imports React, which looks only
// once for the developer tools whose place this takes.

/** The fields used here of React's internal record of a component. */
interface Fiber {
  readonly type: unknown;
  readonly flags: number;
  readonly alternate: Fiber | null;
  readonly child: Fiber | null;
  readonly sibling: Fiber | null;
}

/** React's flag for a component whose function ran. */
const PERFORMED_WORK = 1;

let drawn: string[] = [];

/** A component's name; null for browser elements and React's own wrappers. */
function nameOf(type: unknown): string | null {
  if (typeof type === 'function') return type.name;
  const inner = (type as { type?: unknown } | null)?.type;
  return typeof inner === 'function' ? inner.name : null;
}

function note(fiber: Fiber): void {
  const name = fiber.flags & PERFORMED_WORK ? nameOf(fiber.type) : null;
  // The compiler appends a number to a function that shares its name with an outer one.
  if (name) drawn.push(name.replace(/\d+$/, ''));
  // React reused the children as they were, so nothing below was rendered.
  if (fiber.alternate && fiber.child === fiber.alternate.child) return;
  for (let child = fiber.child; child; child = child.sibling) note(child);
}

Object.assign(globalThis, {
  __REACT_DEVTOOLS_GLOBAL_HOOK__: {
    supportsFiber: true,
    inject: () => 1,
    onCommitFiberRoot: (_: number, root: { readonly current: Fiber }) => note(root.current),
    onCommitFiberUnmount() {},
  },
});

/** Names of the components rendered since the last call, once for each rendering. */
export function takeDrawings(): readonly string[] {
  const taken = drawn;
  drawn = [];
  return taken;
}
