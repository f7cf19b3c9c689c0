// Invisible, control and direction-control characters. All lie in the Basic Multilingual Plane.
const ALWAYS =
  '\\u0000-\\u001f\\u007f-\\u009f\\u00ad\\u061c\\u180e\\u200b\\u200e\\u200f\\u202a-\\u202e\\u2060-\\u2064\\u2066-\\u206f\\ufeff\\ufff9-\\ufffb';
const JOINERS = '\\u200c\\u200d';

const INVISIBLE = new RegExp(`[${ALWAYS}${JOINERS}]`, 'g');
/** Names keep the joiners: some scripts and many emoji are spelt with them. */
const NAME_INVISIBLE = new RegExp(`[${ALWAYS}]`, 'g');

export function stripInvisible(text: string): string {
  return text.replace(INVISIBLE, '');
}

export function stripNameInvisible(text: string): string {
  return text.replace(NAME_INVISIBLE, '');
}
