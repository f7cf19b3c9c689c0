// The smallest page with the app's toolkit: a text, and a button that reacts.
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
