// The shape of a page of the You tab. To add one, describe it so and put it among the `contents` of the page it is
// reached from, or into `SETTINGS_PAGES`: its row, its summary and what the search finds of it follow from that.
import type { ComponentType } from 'react';
import type { Settings } from './settings';

interface Findable {
  /** Further words to find it by, separated by blanks. */
  readonly words?: string;
  /** Absent if it is always offered. The search leaves out what isn't offered. */
  readonly isOffered?: (settings: Settings) => boolean;
}

/** A row of a page, for the search only: the page draws its rows itself. */
export interface SettingsEntry extends Findable {
  /** Must be the text that the row shows. */
  readonly label: string;
}

export interface SettingsPage extends Findable {
  readonly title: string;
  /** The state of the page's settings in a few words, shown below its title. */
  readonly summary: (settings: Settings) => string;
  /** In the order of the search results. A page that has contents is offered only while one of them is. */
  readonly contents: readonly (SettingsEntry | SettingsPage)[];
  readonly Body: ComponentType;
}

export const isPage = (content: SettingsEntry | SettingsPage): content is SettingsPage => 'Body' in content;

export const isOffered = (content: SettingsEntry | SettingsPage, settings: Settings): boolean =>
  (content.isOffered?.(settings) ?? true) &&
  (!isPage(content) ||
    content.contents.length === 0 ||
    content.contents.some((inner) => isOffered(inner, settings)));
