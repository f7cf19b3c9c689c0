// The app's service worker. It opens the app without a connection, and tells of what happens while the app is closed.
import '../platform/offlineWorker';
import '../platform/notificationWorker';
import { registerPushBackgroundHandler } from '../account/notices/pushWake';
import { links } from '../platform/links';
import { setPageAddress } from '../vocabulary/config';

setPageAddress(links.initialUrl() ?? '');
registerPushBackgroundHandler();
