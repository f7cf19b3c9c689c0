import type { Ref } from 'react';
import { TextInput, type TextInputProps } from 'react-native';

/**
 * A field for what is nobody else's business. The browser writes down what stands in its fields, to fill them in again
 * after a crash. That lies readable on the disk, and outlives a sign-out; only a form can ask to be left out. The field
 * can't ask by itself: Android's keyboard would offer no words there.
 */
export const PrivateInput = (input: TextInputProps & { readonly ref?: Ref<TextInput> }) => (
  // Enter would send the form off, which loads the page anew.
  <form autoComplete="off" noValidate onSubmit={(event) => event.preventDefault()} style={UNSEEN}>
    <TextInput {...input} />
  </form>
);

/** The field takes its place in the layout. */
const UNSEEN = { display: 'contents' };
