import { afterEach } from 'vitest';
import { watchPresses } from '../src/platform/input/presses';
import { dialogs } from '../src/platform/screen/dialogs';

// As in the app.
watchPresses();

// An alert that a failed test leaves open would cover the screen of the next try.
afterEach(() => dialogs.takeBackAll());
