import { afterEach, expect } from 'vitest';
import { takeFaults } from '../src/platform/doubles/faults';

// The app survives a handler that fails, so the test would pass without this check.
afterEach(() => expect(takeFaults()).toEqual([]));
