import { lazyCode } from '../../state/lazyCode';

/** Views and sheets that have to be opened first; loaded after the first screen. */
export const laterViews = lazyCode(() => import('./views/opened'));
