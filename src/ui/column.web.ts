import { createStyles } from './createStyles';

const WIDTH = 640;
/** Phones and upright tablets are narrower. There, screens fill the window. */
const LARGE_WINDOW = 1000;

/** The room on each side of the column; none in a smaller window. As CSS, it follows the window without a drawing. */
const BESIDE = `clamp(0px, (100vw - ${LARGE_WINDOW}px) * 1000, 50vw - ${WIDTH / 2}px)`;
const BACK = `calc(-1 * ${BESIDE})`;

/** In a large window, all screens stand in one column in the middle. Calls and pictures fill it nevertheless. */
export const column = createStyles({
  /** For what holds whole screens. */
  screens: { marginLeft: BESIDE, marginRight: BESIDE },
  /** For what reaches to the edges of the window all the same, such as the dimming behind a sheet. */
  outgrown: { marginLeft: BACK, marginRight: BACK },
  /** For the scroller of a screen: its content stays in the column, but the wheel works beside it, too. */
  scroller: {
    marginLeft: BACK,
    marginRight: BACK,
    paddingLeft: BESIDE,
    paddingRight: BESIDE,
  },
  /** For content that is no wider than the column in a smaller window either. */
  content: { width: '100%', maxWidth: WIDTH, alignSelf: 'center' },
});
