// Runs once, when the app's process starts, also where no screen will be shown.
import { loadMutes } from '../account/mutes';
import { links } from '../platform/links';
import { setPageAddress } from '../vocabulary/config';
import { App } from './App';
import { mount } from './mount';

setPageAddress(links.initialUrl() ?? '');
void loadMutes();
mount(App);
