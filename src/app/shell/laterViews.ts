import { lateCode } from '../../state/lateCode';

/** What nobody sees before they have opened it. It comes when the first screen stands. */
export const laterViews = lateCode(() => import('./views/opened'));
