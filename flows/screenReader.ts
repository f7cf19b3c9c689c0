import type { CDPSession, Page } from 'playwright-core';

type Tree = Awaited<ReturnType<typeof readTree>>;
type Node = Tree[number];

const readTree = async (session: CDPSession) => (await session.send('Accessibility.getFullAXTree')).nodes;

const has = ({ properties = [] }: Node, name: string) =>
  properties.some((property) => property.name === name && property.value.value === true);

/**
 * Each element at which a screen reader on a phone stops as the person swipes through the page, as its role and what is
 * said; "*" marks the one with the focus. Chrome on Android takes a button as a whole, and so any focusable element with
 * a name and no other focusable one in it.
 */
export async function stopsOf(page: Page): Promise<readonly string[]> {
  const session = await page.context().newCDPSession(page);
  const nodes = new Map((await readTree(session)).map((node) => [node.nodeId, node]));
  await session.detach();
  const within = (node: Node): Node[] =>
    (node.childIds ?? []).flatMap((id) => {
      const child = nodes.get(id);
      if (!child) return [];
      return child.ignored ? within(child) : [child];
    });
  const holdsStop = (node: Node): boolean =>
    within(node).some((child) => has(child, 'focusable') || holdsStop(child));
  const read = (node: Node): string[] => {
    const role: string = node.role?.value ?? '';
    const says = [node.name?.value, node.description?.value].filter(Boolean).join(' — ');
    const isFocusable = has(node, 'focusable');
    const isWhole =
      ['button', 'image', 'StaticText'].includes(role) ||
      (says !== '' && (isFocusable || role === 'heading') && !holdsStop(node));
    const stop = `${role}: ${says}${has(node, 'focused') ? ' *' : ''}`;
    return [...(isWhole || isFocusable ? [stop] : []), ...(isWhole ? [] : within(node).flatMap(read))];
  };
  const [root] = nodes.values();
  return root ? within(root).flatMap(read) : [];
}
