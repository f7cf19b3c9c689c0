import type { Ref } from 'react';
import { TextInput, type TextInputProps } from 'react-native';

/**
 * A text field that the browser doesn't remember. Browsers store the content of fields to restore it after a crash:
 * readable on the disk, and still there after signing out. Only a form can turn that off with `autoComplete`; on the
 * field itself, it would also turn off the word suggestions of Android's keyboard.
 */
export const PrivateInput = (input: TextInputProps & { readonly ref?: Ref<TextInput> }) => (
  // Enter would submit the form, which reloads the page.
  <form autoComplete="off" noValidate onSubmit={(event) => event.preventDefault()} style={UNSEEN}>
    <TextInput {...input} />
  </form>
);

/** The form has no box of its own, so the field takes its place in the layout. */
const UNSEEN = { display: 'contents' };
