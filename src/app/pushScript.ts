// What the service worker loads when a push message comes; see src/platform/pushWorker.js.
import { handlePushMessage } from '../account/notices/push';
import { links } from '../platform/links';
import { receivePushMessages } from '../platform/pushMessages';
import { setPageAddress } from '../vocabulary/config';

setPageAddress(links.initialUrl() ?? '');
receivePushMessages(handlePushMessage);
