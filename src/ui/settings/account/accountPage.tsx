import { SettingsSection } from '../../controls/settings/SettingsSection';
import { aiAccessPage } from '../ai/aiAccessPage';
import { devicesPage } from '../devices/devicesPage';
import { PageRow } from '../PageRow';
import type { SettingsPage } from '../settingsPage';

const PAGES: readonly SettingsPage[] = [aiAccessPage, devicesPage];

const AccountSection = () => (
  <SettingsSection>
    {PAGES.map((page) => (
      <PageRow key={page.title} page={page} />
    ))}
  </SettingsSection>
);

export const accountPage: SettingsPage = {
  title: 'Account & security',
  summary: devicesPage.summary,
  contents: PAGES,
  Body: AccountSection,
};
