import { afterEach } from 'vitest';
import { dialogs } from '../src/platform/screen/dialogs';

// An alert that a failed test leaves open would cover the screen of the next try.
afterEach(() => dialogs.takeBackAll());
