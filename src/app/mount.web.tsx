import { type ComponentType, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';

// The toolkit's animations look for it when they stop; a browser has no such name.
Object.assign(globalThis, { global: globalThis });

/** Fills the page with the root screen. */
export function mount(Root: ComponentType): void {
  createRoot(document.getElementById('root')!).render(
    <StrictMode>
      <Root />
    </StrictMode>,
  );
}
