// Runs once when the app's process starts, even if no screen will be shown.
import './firstSteps';

import { registerNotificationTapHandlers } from '../account/notices/tapStore';
import { keepMarksOut } from '../platform/directionMarks';
import { tellEnterFromChoosing } from '../platform/enterKey';
import { keepFocusOnDisabled } from '../platform/focus';
import { links } from '../platform/links';
import { watchPresses } from '../platform/presses';
import { setPageAddress } from '../vocabulary/config';
import { mount } from './mount';
import { Root } from './Root';
import { expectPhone, firstDraw, takeOver } from './thisPhone';

setPageAddress(links.initialUrl() ?? '');
keepMarksOut();
watchPresses();
tellEnterFromChoosing();
keepFocusOnDisabled();
registerNotificationTapHandlers();
void takeOver();
expectPhone();
void firstDraw().then(() => mount(Root));
