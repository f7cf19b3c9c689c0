// The least that a page of the app's toolkit can be: a text, and a button that answers.
import { StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { Pressable, Text } from 'react-native';

function Empty() {
  const [selected, select] = useState(false);
  return (
    <Pressable role="tab" aria-selected={selected} onPress={() => select(!selected)}>
      <Text>{selected ? 'Pressed' : 'Hello'}</Text>
    </Pressable>
  );
}

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Empty />
  </StrictMode>,
);

Object.assign(globalThis, { emptyPage: true });
