import { SettingsAction } from '../controls/settings/SettingsAction';
import { isOffered, type SettingsPage } from './settingsPage';
import { useSettings, useSettingsValue } from './useSettings';

/** Opens a settings page and shows its summary. */
export function PageRow({ page }: { readonly page: SettingsPage }) {
  const { openPage } = useSettings();
  const summary = useSettingsValue((settings) => (isOffered(page, settings) ? page.summary(settings) : null));
  if (summary === null) return null;
  return <SettingsAction chevron label={page.title} hint={summary} onPress={() => openPage(page)} />;
}
