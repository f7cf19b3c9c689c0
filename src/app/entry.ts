// Runs once, when the app's process starts, also where no screen will be shown.
import { loadMutes } from '../account/notices/mutes';
import { registerPushBackgroundHandler } from '../account/notices/push';
import { registerNotificationTapHandlers } from '../account/notices/tapStore';
import { links } from '../platform/links';
import { soleWindow } from '../platform/soleWindow';
import { setPageAddress } from '../vocabulary/config';
import { mount } from './mount';
import { Root } from './Root';

setPageAddress(links.initialUrl() ?? '');
registerPushBackgroundHandler();
registerNotificationTapHandlers();
void soleWindow.enter().then(loadMutes);
mount(Root);
