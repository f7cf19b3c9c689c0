// Tells a test which components React has drawn. Import it before anything that brings React along: React looks
// for its developer tools, whose place this takes, only once.

/** What is read of React's own record of a component. */
interface Fiber {
  readonly type: unknown;
  readonly flags: number;
  readonly alternate: Fiber | null;
  readonly child: Fiber | null;
  readonly sibling: Fiber | null;
}

/** The flag of a component whose function ran. */
const PERFORMED_WORK = 1;

let drawn: string[] = [];

/** The name of a component; null for the browser's own elements and what React puts between. */
function nameOf(type: unknown): string | null {
  if (typeof type === 'function') return type.name;
  const inner = (type as { type?: unknown } | null)?.type;
  return typeof inner === 'function' ? inner.name : null;
}

function note(fiber: Fiber): void {
  const name = fiber.flags & PERFORMED_WORK ? nameOf(fiber.type) : null;
  // The compiler numbers a function that has the name of what holds it.
  if (name) drawn.push(name.replace(/\d+$/, ''));
  // A child taken over as it was had nothing to do, nor had anything below it.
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

/** The components drawn since the last look, each as often as it was. */
export function takeDrawings(): readonly string[] {
  const taken = drawn;
  drawn = [];
  return taken;
}
