import { lateCode } from '../../state/lateCode';

/** Views and sheets that have to be opened first; loaded after the first screen. */
export const laterViews = lateCode(() => import('./views/opened'));
