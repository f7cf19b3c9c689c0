import type { MediaUsageItem, StoreCount } from '../../../media/types';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { systemClock } from '../../../platform/clock';
import { useStore } from '../../../state/hooks/useStore';
import { formatBytes } from '../../../vocabulary/bytes';
import { relativeSince, relativeUntil } from '../../../vocabulary/dates/timeLabels';
import {
  mediaServerUsageText,
  mediaUsageWhereLabel,
  ONLY_COPIES_LOST,
  retentionPickCopy,
} from '../../../vocabulary/files/mediaTexts';
import {
  effectiveRetentionPick,
  type RetentionPick,
  retentionPicks,
} from '../../../vocabulary/files/retention';
import { plural } from '../../../vocabulary/plural';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsItemRow } from '../../controls/settings/SettingsItemRow';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import { SettingsTrailing } from '../../controls/settings/SettingsTrailing';
import { CANCEL, showAlert } from '../../overlays/alert';
import type { Settings } from '../settings';
import type { SettingsEntry, SettingsPage } from '../settingsPage';
import { useSettings, useSettingsValue } from '../useSettings';

const MAX_SERVER_ITEMS = 5;

const hasTiers = ({ phone }: Settings) => phone.media.offers().tiers;

const AUTO_DOWNLOAD: SettingsEntry = {
  label: 'Auto-download from friends',
  words: 'media photos pictures data',
};
const RETENTION: SettingsEntry = {
  label: 'How long the server keeps what I send',
  words: 'retention storage delete copy keep',
  isOffered: hasTiers,
};
const CLEAR_RECEIVED: SettingsEntry = {
  label: 'Clear downloaded images and files',
  words: 'storage space cache delete',
};
const CLEAR_SENT: SettingsEntry = { label: 'Clear images and files you sent', words: 'storage space delete' };

function storageHint(figures: StoreCount | undefined, whenNone: string): string {
  if (!figures) return 'Checking this device…';
  if (figures.count === 0) return whenNone;
  return `${formatBytes(figures.bytes)} in ${plural(figures.count, 'item')} on this device.`;
}

function AutoDownload() {
  const { gateway, prefs } = useSettings().phone;
  const on = useStore(prefs, ({ autoDownloadFromFriends }) => autoDownloadFromFriends);
  // Until the server has told its features, don't call this one unsupported.
  const unsupported = useGatewayValue(gateway, (g) => g.authed && g.features.mediaAttachments !== true);
  return (
    <SettingsToggle
      label={AUTO_DOWNLOAD.label}
      hint={
        unsupported
          ? 'This server doesn’t handle image attachments.'
          : 'Off shows a tap-to-load preview instead. Images from anyone who isn’t a friend always show a preview first.'
      }
      value={on}
      disabled={unsupported}
      onChange={(next) => prefs.set('autoDownloadFromFriends', next)}
    />
  );
}

function Retention() {
  const { phone } = useSettings();
  const preferred = useStore(phone.prefs, ({ defaultRetention }) => defaultRetention);
  const direct = useSettingsValue(() => phone.media.offers().direct);
  const selfId = useStore(phone.session, ({ self }) => self?.id);
  const picks = retentionPicks({ tiers: true, direct });
  const current = effectiveRetentionPick(preferred, picks);
  const copy = retentionPickCopy(current);
  const choice = (pick: RetentionPick) => ({
    text: retentionPickCopy(pick)?.short ?? pick,
    onPress: () => selfId && phone.retentionChoices.choose(selfId, pick),
  });
  return (
    <SettingsAction
      label={RETENTION.label}
      tone="plain"
      hint={`${copy?.hint} You can pick differently for one message in the composer.`}
      trailing={<SettingsTrailing>{copy?.short}</SettingsTrailing>}
      disabled={!selfId}
      onPress={() => showAlert(RETENTION.label, undefined, [...picks.map(choice), CANCEL])}
    />
  );
}

function ServerCopy({ item }: { readonly item: MediaUsageItem }) {
  const { serverUsage } = useSettings();
  const now = systemClock.now();
  const size = formatBytes(item.bytes);
  const place = mediaUsageWhereLabel(item.conversationRef);
  const times = [
    relativeSince('sent', item.createdAt, now),
    ...(item.serverUntil === undefined ? [] : [relativeUntil('ends', item.serverUntil, now)]),
  ].join(' · ');
  const remove = async () => {
    if (!(await serverUsage.remove(item.mediaId))) {
      showAlert('Couldn’t remove that copy right now', 'Try again in a moment.');
    }
  };
  const ask = () =>
    showAlert(
      'Remove the server copy?',
      // The list may have moved under the finger, so the question names the file.
      `${size} in ${place} · ${times}\n\nThe message stays, and every device that already downloaded it keeps it. A device that never loaded it will see "Deleted".`,
      [CANCEL, { text: 'Remove', style: 'destructive', onPress: () => void remove() }],
    );
  return (
    <SettingsItemRow
      title={size}
      sub={`In ${place} · ${times}`}
      action={{
        label: 'Remove',
        tone: 'danger',
        accessibilityLabel: `Remove the server copy of the ${size} attachment in ${place}`,
        onPress: ask,
      }}
    />
  );
}

function OnServer() {
  const usage = useStore(useSettings().serverUsage);
  if (usage === 'asking') return <SettingsNote>Checking the server…</SettingsNote>;
  return (
    <>
      <SettingsNote>{`On the server: ${mediaServerUsageText(usage ?? undefined, formatBytes)}`}</SettingsNote>
      {usage?.items.slice(0, MAX_SERVER_ITEMS).map((item) => (
        <ServerCopy key={item.mediaId} item={item} />
      ))}
    </>
  );
}

function OnDevice() {
  const { phone, localImages } = useSettings();
  const { store } = phone.media;
  const figures = useStore(localImages);
  const askClear = (label: string, text: string, clear: () => void) =>
    showAlert(`${label}?`, text, [CANCEL, { text: 'Clear', style: 'destructive', onPress: clear }]);
  const askClearSent = async () => {
    const text =
      'They’re removed from this phone only. Once the server’s copy is gone, nobody can download them again, from you or anyone else.';
    const losesMore = await store.holdsOnlyCopies();
    askClear(CLEAR_SENT.label, losesMore ? `${text} ${ONLY_COPIES_LOST}` : text, () => store.clear('own'));
  };
  return (
    <>
      <SettingsAction
        tone="danger"
        label={CLEAR_RECEIVED.label}
        hint={storageHint(figures?.received, 'Nothing downloaded on this device.')}
        disabled={!figures?.received.count}
        onPress={() =>
          askClear(
            CLEAR_RECEIVED.label,
            'Images, videos and files are removed from this phone. Anything still on the server downloads again when you open it; the rest may be lost. What you sent is kept.',
            () => store.clear('received'),
          )
        }
      />
      <SettingsAction
        tone="danger"
        label={CLEAR_SENT.label}
        hint={storageHint(figures?.own, 'No copies of what you sent on this device.')}
        disabled={!figures?.own.count}
        onPress={askClearSent}
      />
    </>
  );
}

function ImagesSection() {
  const tiers = useSettingsValue(hasTiers);
  return (
    <SettingsSection>
      <AutoDownload />
      {tiers && <Retention />}
      {tiers && <OnServer />}
      <OnDevice />
    </SettingsSection>
  );
}

export const imagesPage: SettingsPage = {
  title: 'Images & files',
  summary: () => 'Auto-download and storage',
  contents: [AUTO_DOWNLOAD, RETENTION, CLEAR_RECEIVED, CLEAR_SENT],
  Body: ImagesSection,
};
