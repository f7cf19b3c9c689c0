import { afterEach, expect } from 'vitest';
import { takeFaults } from '../src/platform/doubles/faults';

// The app lives on when a handler fails, and so would the test.
afterEach(() => expect(takeFaults()).toEqual([]));
