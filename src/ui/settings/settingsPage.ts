// The shape of a page of the You tab. To add one, describe it so and put it among the `contents` of the page it is
// reached from, or into `SETTINGS_PAGES`: its row, its summary and what the search finds of it follow from that.
import type { ComponentType } from 'react';
import type { Settings } from './settings';

interface Findable {
  /** What people also look for it by, with blanks between. */
  readonly words?: string;
  /** Absent where it is always there. What isn't offered is not found either. */
  readonly isOffered?: (settings: Settings) => boolean;
}

/** A row of a page, as the search knows it. The page itself draws it. */
export interface SettingsEntry extends Findable {
  /** The very text that the row has. */
  readonly label: string;
}

export interface SettingsPage extends Findable {
  readonly title: string;
  /** How things stand there, in a few words under its title. */
  readonly summary: (settings: Settings) => string;
  /** In the order in which they are found. A page of rows that aren't offered isn't offered either. */
  readonly contents: readonly (SettingsEntry | SettingsPage)[];
  readonly Body: ComponentType;
}

export const isPage = (content: SettingsEntry | SettingsPage): content is SettingsPage => 'Body' in content;

export const isOffered = (content: SettingsEntry | SettingsPage, settings: Settings): boolean =>
  (content.isOffered?.(settings) ?? true) &&
  (!isPage(content) ||
    content.contents.length === 0 ||
    content.contents.some((inner) => isOffered(inner, settings)));
