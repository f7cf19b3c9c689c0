// What the service worker loads when a push message comes; see src/platform/serviceWorker/pushWorker.js.
import { handlePushMessage } from '../account/notifications/pushHandler';
import { links } from '../platform/links';
import { receivePushMessages } from '../platform/serviceWorker/workerScope';
import { setPageAddress } from '../vocabulary/config';

setPageAddress(links.initialUrl() ?? '');
receivePushMessages(handlePushMessage);
