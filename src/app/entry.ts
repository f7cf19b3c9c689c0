// Runs once, when the app's process starts, also where no screen will be shown.
import { loadMutes } from '../account/mutes';
import { registerPushBackgroundHandler } from '../account/push';
import { registerNotificationTapHandlers } from '../account/tapStore';
import { keepAppOffline } from '../platform/appWorker';
import { links } from '../platform/links';
import { setPageAddress } from '../vocabulary/config';
import { App } from './App';
import { mount } from './mount';

setPageAddress(links.initialUrl() ?? '');
registerPushBackgroundHandler();
registerNotificationTapHandlers();
void loadMutes();
void keepAppOffline();
mount(App);
