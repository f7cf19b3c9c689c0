import { SettingsSection } from '../../controls/settings/SettingsSection';
import { secretChatsPage, secretChatsWantYou } from '../../secret/page/secretChatsPage';
import { aiAccessPage } from '../ai/aiAccessPage';
import { devicesPage } from '../devices/devicesPage';
import { PageRow } from '../PageRow';
import type { SettingsPage } from '../settingsPage';

const PAGES: readonly SettingsPage[] = [aiAccessPage, secretChatsPage, devicesPage];

const AccountSection = () => (
  <SettingsSection>
    {PAGES.map((page) => (
      <PageRow key={page.title} page={page} />
    ))}
  </SettingsSection>
);

export const accountPage: SettingsPage = {
  title: 'Account & security',
  summary: (settings) =>
    secretChatsWantYou(settings)
      ? `${secretChatsPage.title}: ${secretChatsPage.summary(settings)}`
      : devicesPage.summary(settings),
  contents: PAGES,
  Body: AccountSection,
};
