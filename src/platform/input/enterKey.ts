/**
 * Has `isComposing` of each Enter key tell whether an input method has used it to choose a word, since text fields submit
 * by it. Android's keyboards still hold the last word for corrections while Go, Next or Send is pressed, and Safari only
 * sends the key that chose a word once it is chosen. In both, keys used by the input method have the code 229.
 */
export function tellEnterFromChoosing(): void {
  const judge = (event: KeyboardEvent) => {
    if (event.key === 'Enter') Object.defineProperty(event, 'isComposing', { value: event.keyCode === 229 });
  };
  window.addEventListener('keydown', judge, true);
}
