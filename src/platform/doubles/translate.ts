/** As browsers translate a page: each text gives way to an element that holds the translation. */
export function translate(node: Node): void {
  for (const child of [...node.childNodes]) {
    if (!(child instanceof CharacterData)) translate(child);
    else child.replaceWith(Object.assign(document.createElement('font'), { textContent: child.data }));
  }
}
