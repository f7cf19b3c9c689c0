import { SettingsAction } from '../controls/settings/SettingsAction';
import { isOffered, type SettingsPage } from './settingsPage';
import { useSettings, useSettingsValue } from './useSettings';

/** Leads to a page, and says how things stand there. */
export function PageRow({ page }: { readonly page: SettingsPage }) {
  const { openPage } = useSettings();
  const summary = useSettingsValue((settings) => (isOffered(page, settings) ? page.summary(settings) : null));
  if (summary === null) return null;
  return <SettingsAction chevron label={page.title} hint={summary} onPress={() => openPage(page)} />;
}
