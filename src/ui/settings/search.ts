import { fold } from '../../vocabulary/text';
import type { Settings } from './settings';
import { isOffered, isPage, type SettingsPage } from './settingsPage';

/** A row or page that the search can find. */
export interface SettingsHit {
  readonly label: string;
  /** Title of the page that holds the row, shown below the label. */
  readonly place: string;
  /** Absent for the custom status, which is set on the You tab itself. */
  readonly page?: SettingsPage;
  readonly isOffered: (settings: Settings) => boolean;
  readonly haystack: string;
}

export const SET_STATUS_LABEL = 'Set a custom status';

const STATUS_HIT: SettingsHit = {
  label: SET_STATUS_LABEL,
  place: 'You',
  isOffered: () => true,
  haystack: fold(`${SET_STATUS_LABEL} emoji away mood text status`),
};

const hitsOf = (page: SettingsPage): readonly SettingsHit[] =>
  page.contents.map((content) => {
    const label = isPage(content) ? content.title : content.label;
    return {
      label,
      place: page.title,
      page: isPage(content) ? content : page,
      isOffered: (settings) => isOffered(page, settings) && isOffered(content, settings),
      haystack: fold(`${label} ${content.words ?? ''} ${page.title}`),
    };
  });

/** Everything that can be found, in the order of the results. */
export const settingsIndex = (pages: readonly SettingsPage[]): readonly SettingsHit[] => [
  STATUS_HIT,
  ...pages.flatMap(hitsOf),
];

/** The rows that hold each word of the query; none for a query without words. */
export function searchSettings(index: readonly SettingsHit[], query: string): readonly SettingsHit[] {
  const words = fold(query).split(/\s+/).filter(Boolean);
  return words.length ? index.filter(({ haystack }) => words.every((word) => haystack.includes(word))) : [];
}

/** Test id of a row, made from its label. */
export const settingsSlug = (label: string): string =>
  fold(label)
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
