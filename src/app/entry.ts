// Runs once when the app's process starts, even if no screen will be shown.
import './firstSteps';

import { registerNotificationTapHandlers } from '../account/notifications/tapStore';
import { keepMarksOut } from '../platform/input/bidiMarks';
import { tellEnterFromChoosing } from '../platform/input/enterKey';
import { keepFocusOnDisabled, outlineForRealKeys } from '../platform/input/focus';
import { watchPresses } from '../platform/input/presses';
import { links } from '../platform/links';
import { setPageAddress } from '../vocabulary/config';
import { mount } from './mount';
import { Root } from './Root';
import { expectPhone, firstDraw, takeOver } from './thisPhone';

setPageAddress(links.initialUrl() ?? '');
keepMarksOut();
watchPresses();
tellEnterFromChoosing();
keepFocusOnDisabled();
outlineForRealKeys();
registerNotificationTapHandlers();
void takeOver();
expectPhone();
void firstDraw().then(() => mount(Root));
