import { type ComponentType, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';

// The animations of react-native-web read `global` when they stop; browsers don't define it.
Object.assign(globalThis, { global: globalThis });

/** Fills the page with the root screen. */
export function mount(Root: ComponentType): void {
  // In Safari's engine, a page that loads anew may find this mark from before the reload. react-native-web would then
  // never listen for long presses.
  Reflect.deleteProperty(window, '__reactResponderSystemActive');
  createRoot(document.getElementById('root')!).render(
    <StrictMode>
      <Root />
    </StrictMode>,
  );
}
