import { useEffect, useMemo, useState } from 'react';
import { Pressable, ScrollView, View } from 'react-native';
import { openProfile } from '../../phone/navigation/navigationState';
import { useMinute } from '../../state/hooks/useMinute';
import { useStore } from '../../state/hooks/useStore';
import type { SelfUser } from '../../vocabulary/people/people';
import {
  activeCustomStatus,
  CUSTOM_STATUS_PLACEMENT,
  customStatusLabel,
} from '../../vocabulary/people/presence';
import { column } from '../column';
import { Avatar } from '../controls/Avatar';
import { useKeptPlace } from '../controls/keptPlace';
import { ScreenBoundary } from '../controls/ScreenBoundary';
import { SearchField } from '../controls/SearchField';
import { SettingsAction } from '../controls/settings/SettingsAction';
import { SettingsNote } from '../controls/settings/SettingsNote';
import { SettingsSection } from '../controls/settings/SettingsSection';
import { TabHeader } from '../controls/TabHeader';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { systemKeyboard } from '../keyboard/systemKeyboard';
import { profileTargetOf } from '../people/profile/profileCard';
import { Text } from '../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../theme';
import { PageRow } from './PageRow';
import { SETTINGS_PAGES } from './pages';
import { CustomStatusSheet } from './profile/CustomStatusSheet';
import { useSelfToBe } from './profile/useSelfToBe';
import { SettingsScreen } from './SettingsScreen';
import { SET_STATUS_LABEL, type SettingsHit, searchSettings, settingsIndex, settingsSlug } from './search';
import { isOffered, type SettingsPage } from './settingsPage';
import { SettingsContext, useNewSettings, useSettings, useSettingsValue } from './useSettings';

const INDEX = settingsIndex(SETTINGS_PAGES);

/** The person's own tab: who they are, and all that can be set. */
export function YouScreen({ onSignOut }: { readonly onSignOut: () => void }) {
  const settings = useNewSettings();
  const self = useSelfToBe(settings.phone);
  const [query, setQuery] = useState('');
  const [settingStatus, setSettingStatus] = useState(false);
  const status = activeCustomStatus(self?.customStatus, useMinute());
  const openStatus = () => setSettingStatus(true);
  const place = useKeptPlace('you');
  return (
    <SettingsContext value={settings}>
      <TabHeader title="You" />
      <ScrollView
        {...place}
        style={column.scroller}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[styles.page, column.content]}
      >
        <OwnCard self={self} />
        <View style={styles.search}>
          <SearchField value={query} onChange={setQuery} placeholder="Search settings" />
        </View>
        <Results query={query} onOpenStatus={self ? openStatus : undefined} />
        {!query.trim() && (
          <>
            <SettingsSection title="Status">
              <SettingsAction
                chevron
                label={status ? customStatusLabel(status) : SET_STATUS_LABEL}
                written={status ? 'label' : undefined}
                hint={
                  status ? CUSTOM_STATUS_PLACEMENT : `An emoji and a few words. ${CUSTOM_STATUS_PLACEMENT}`
                }
                disabled={!self}
                onPress={openStatus}
              />
            </SettingsSection>
            <SettingsSection>
              {SETTINGS_PAGES.map((page) => (
                <PageRow key={page.title} page={page} />
              ))}
            </SettingsSection>
          </>
        )}
        <Pressable
          role="button"
          onPress={onSignOut}
          style={({ pressed }) => [styles.signOut, pressed && styles.pressed]}
        >
          <Icon name="logout" size={iconSize.sm} color={colors.dangerText} />
          <Text style={styles.signOutText}>Sign out</Text>
        </Pressable>
      </ScrollView>
      <OpenPages />
      {settingStatus && (
        <CustomStatusSheet
          initial={status ?? undefined}
          onSave={settings.tellingOfWait(settings.phone.gateway.people.setCustomStatus)}
          onClose={() => setSettingStatus(false)}
        />
      )}
    </SettingsContext>
  );
}

function OwnCard({ self }: { readonly self: SelfUser | null }) {
  const { navigation } = useSettings().phone;
  return (
    <Pressable
      role={self ? 'button' : undefined}
      aria-label={self ? 'View your profile' : undefined}
      disabled={!self}
      onPress={() => self && navigation.go(openProfile(profileTargetOf({ ...self, userId: self.id })))}
      style={({ pressed }) => [styles.card, pressed && styles.pressed]}
    >
      <Avatar
        size={56}
        name={self?.displayName ?? '?'}
        userId={self?.id ?? 'me'}
        accent={self?.avatarAccent}
        avatarUrl={self?.avatarUrl}
      />
      <View style={styles.names}>
        <Text numberOfLines={1} style={styles.name}>
          {self?.displayName ?? 'Connecting…'}
        </Text>
        {self && (
          <Text numberOfLines={2} style={styles.handle}>
            {self.username}
          </Text>
        )}
      </View>
      {self && <Icon name="chevronRight" size={iconSize.sm} color={colors.textFaint} />}
    </Pressable>
  );
}

interface ResultsProps {
  readonly query: string;
  /** Absent while the status can't be set. */
  readonly onOpenStatus: (() => void) | undefined;
}

function Results({ query, onOpenStatus }: ResultsProps) {
  const hits = useMemo(() => searchSettings(INDEX, query), [query]);
  const hasAny = useSettingsValue((settings) => hits.some((hit) => hit.isOffered(settings)));
  return (
    <>
      {/* There before the search, as screen readers skip a region that is filled as it appears. */}
      <View aria-live="polite">
        {query.trim() !== '' && !hasAny && (
          <SettingsSection>
            <SettingsNote>Nothing in settings matches “{query.trim()}”.</SettingsNote>
          </SettingsSection>
        )}
      </View>
      {hasAny && (
        <SettingsSection title="Results">
          {hits.map((hit) => (
            <Result key={hit.label} hit={hit} onOpenStatus={onOpenStatus} />
          ))}
        </SettingsSection>
      )}
    </>
  );
}

function Result({ hit, onOpenStatus }: { readonly hit: SettingsHit } & Pick<ResultsProps, 'onOpenStatus'>) {
  const { openPage } = useSettings();
  const { label, place, page } = hit;
  if (!useSettingsValue(hit.isOffered)) return null;
  return (
    <SettingsAction
      chevron
      label={label}
      hint={place}
      testID={settingsSlug(label)}
      disabled={!page && !onOpenStatus}
      onPress={() => {
        systemKeyboard.dismiss();
        if (page) openPage(page);
        else onOpenStatus?.();
      }}
    />
  );
}

const OpenPages = () =>
  useStore(useSettings().openPages).map((page) => <OpenPage key={page.title} page={page} />);

function OpenPage({ page }: { readonly page: SettingsPage }) {
  const { closePage } = useSettings();
  const close = () => closePage(page);
  const offered = useSettingsValue((settings) => isOffered(page, settings));
  // The server may switch a feature off while its page is open.
  useEffect(() => {
    if (!offered) closePage(page);
  }, [offered, page, closePage]);
  return (
    <SettingsScreen title={page.title} onClose={close}>
      <ScreenBoundary leave={{ label: 'Back', onPress: close }}>
        <page.Body />
      </ScreenBoundary>
    </SettingsScreen>
  );
}

const styles = createStyles({
  page: {
    flexGrow: 1,
    paddingTop: space.sm,
    paddingHorizontal: space.lg,
    paddingBottom: space.xl,
  },
  card: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: space.lg,
    padding: space.lg,
    borderRadius: radius.md,
    backgroundColor: colors.bgElevated,
  },
  pressed: { backgroundColor: colors.bgInput },
  // With large text, the names wrap below the picture.
  names: { flex: 1, minWidth: 96, gap: 2 },
  name: { color: colors.text, fontSize: 18, fontWeight: '600' },
  handle: { color: colors.textDim, fontSize: typeScale.bodyLg },
  search: { marginVertical: space.lg },
  signOut: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    minHeight: touch.min,
    borderRadius: radius.md,
    backgroundColor: colors.bgElevated,
  },
  signOutText: { color: colors.dangerText, fontSize: typeScale.title, fontWeight: '600' },
});
