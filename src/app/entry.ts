// Runs once, when the app's process starts, also where no screen will be shown.
import { registerPushBackgroundHandler } from '../account/notices/pushWake';
import { registerNotificationTapHandlers } from '../account/notices/tapStore';
import { deviceSession } from '../account/session/deviceSession';
import { links } from '../platform/links';
import { soleWindow } from '../platform/soleWindow';
import { setPageAddress } from '../vocabulary/config';
import { mount } from './mount';
import { Root } from './Root';

setPageAddress(links.initialUrl() ?? '');
registerPushBackgroundHandler();
registerNotificationTapHandlers();
void soleWindow.enter().then(deviceSession.start);
mount(Root);
