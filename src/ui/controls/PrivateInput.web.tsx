import { type Ref, useLayoutEffect, useRef } from 'react';
import { TextInput, type TextInputProps } from 'react-native';

/**
 * A text field that the browser doesn't remember. Browsers store the content of fields to restore it after a crash:
 * readable on the disk, and still there after signing out. Only a form can turn that off with `autoComplete`; on the
 * field itself, it would also turn off the word suggestions of Android's keyboard.
 */
export function PrivateInput(input: TextInputProps & { readonly ref?: Ref<TextInput> }) {
  const form = useRef<HTMLFormElement>(null);
  useLayoutEffect(() => {
    // Multi-line fields have the style `growsWithText`, which Chrome lacks before version 123 and Firefox before 152.
    const field = form.current?.querySelector('textarea');
    if (field && !CSS.supports('field-sizing', 'content')) growWithText(field);
  });
  useLayoutEffect(() => {
    // Chrome leaves the selection in a field that has lost the focus. Before version 153, the caret then jumps to the
    // start when a press, such as on an emoji, changes the text.
    const isLeft = input.selection && !form.current?.contains(document.activeElement);
    if (isLeft && getSelection()?.anchorNode === form.current) getSelection()?.removeAllRanges();
  }, [input.selection]);
  return (
    // Enter would submit the form, which reloads the page.
    <form
      ref={form}
      autoComplete="off"
      noValidate
      onSubmit={(event) => event.preventDefault()}
      style={UNSEEN}
    >
      <TextInput {...input} />
    </form>
  );
}

function growWithText(field: HTMLTextAreaElement): void {
  const around = field.closest('div')!;
  const { overflow } = field.style;
  // It keeps its height meanwhile: a list above, with more room for a moment, would scroll.
  around.style.minHeight = `${around.offsetHeight}px`;
  field.style.height = 'auto';
  // A scroll bar would take room from the text.
  field.style.overflow = 'hidden';
  field.style.height = `${field.scrollHeight + field.offsetHeight - field.clientHeight}px`;
  field.style.overflow = overflow;
  around.style.minHeight = '';
}

/** The form has no box of its own, so the field takes its place in the layout. */
const UNSEEN = { display: 'contents' };
