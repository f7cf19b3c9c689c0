import { afterEach } from 'vitest';
import { dialogs } from '../src/platform/dialogs';

// An alert that a failed test leaves open would cover the screen of the next try.
afterEach(() => dialogs.takeBackAll());
