import { useCallback, useEffect, useRef, useState } from 'react';
import { View } from 'react-native';
import type { SelfUpdateControls } from '../../account/native/selfUpdate';
import { describeCheckResult, type UpdateCheckResult } from '../../account/native/selfUpdateCore';
import { links } from '../../platform/links';
import { log } from '../../platform/log';
import { useOnForeground } from '../../state/hooks/useIsForeground';
import { useLatest } from '../../state/hooks/useLatest';
import { useMounted } from '../../state/hooks/useMounted';
import { ActionButton } from '../../ui/controls/ActionButton';
import { createStyles } from '../../ui/createStyles';
import { UpdateBanner, UpdateLink, updateBannerVisible } from '../../ui/settings/UpdateBanner';
import { Text } from '../../ui/Text';
import { colors, space, typeScale } from '../../ui/theme';
import { version } from '../../vocabulary/config';
import { httpBase } from '../../vocabulary/server';
import { CentredColumn } from '../CentredColumn';

const CHECK = 'Check for the update';

interface UpdateChecks {
  readonly checking: boolean;
  /** The result of the last check, until the banner comes or goes. */
  readonly line: string | null;
  check(): void;
}

/** Checks at once, and again whenever the person comes back to the app after a check that failed. */
function useUpdateChecks(onCheck: () => Promise<UpdateCheckResult>, bannerVisible: boolean): UpdateChecks {
  const [checking, setChecking] = useState(false);
  const [line, setLine] = useState<string | null>(null);
  const latest = useLatest(onCheck);
  const mounted = useMounted();
  const running = useRef(false);
  const cameBack = useRef(false);
  const failed = useRef(false);

  const check = useCallback(async () => {
    if (running.current) return;
    running.current = true;
    setChecking(true);
    let text = describeCheckResult(null);
    do {
      cameBack.current = false;
      text = describeCheckResult(await latest.current());
    } while (!text.ok && cameBack.current && mounted.current);
    running.current = false;
    failed.current = !text.ok;
    setChecking(false);
    setLine(text.line);
  }, [latest, mounted]);

  useEffect(() => void check(), [check]);
  useOnForeground(() => {
    cameBack.current = true;
    if (failed.current) void check();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the line goes with each change of the banner
  useEffect(() => setLine(null), [bannerVisible]);

  return { checking, line: checking ? null : line, check };
}

/** How to open a newer version where the app is a web page. */
export interface NewerPage {
  readonly label: string;
  readonly onOpen: () => void;
}

interface UpdateRequiredScreenProps {
  /** The oldest version that the server takes. */
  minVersion?: string | null;
  update: SelfUpdateControls;
  serverUrl: string;
  newerPage?: NewerPage;
  /** Leads to the sign-in, where the person may choose another server. */
  onSignOut: () => void;
}

/** Stands in place of the whole app while the server refuses this version of it. */
export function UpdateRequiredScreen(props: UpdateRequiredScreenProps) {
  const { minVersion, update, serverUrl, newerPage, onSignOut } = props;
  return (
    <CentredColumn>
      <View style={styles.content}>
        <Text style={styles.product}>Rozerivu</Text>
        <Text role="heading" aria-live="polite" style={styles.heading}>
          Update Rozerivu to keep using it
        </Text>
        <Text style={styles.text}>
          {`This version (${version}) is no longer supported.`}
          {minVersion ? ` Rozerivu ${minVersion} or newer is needed.` : ''}
        </Text>
        {newerPage ? (
          <ActionButton label={newerPage.label} onPress={newerPage.onOpen} />
        ) : (
          <PackageUpdate update={update} serverUrl={serverUrl} />
        )}
        <ActionButton tone="quiet" label="Sign out or use another server" onPress={onSignOut} />
      </View>
    </CentredColumn>
  );
}

function PackageUpdate({ update, serverUrl }: Pick<UpdateRequiredScreenProps, 'update' | 'serverUrl'>) {
  const { onCheck, ...banner } = update;
  const bannerVisible = updateBannerVisible(update.state, update.available);
  const { checking, line, check } = useUpdateChecks(onCheck, bannerVisible);
  const openWebsite = () =>
    links.openUrl(httpBase(serverUrl)).catch((error) => log.warn('[selfUpdate] no browser opened', error));
  return (
    <>
      <View style={styles.banner}>
        <UpdateBanner {...banner} />
      </View>
      {!bannerVisible && (
        <>
          <ActionButton
            label={checking ? 'Checking…' : CHECK}
            spoken={CHECK}
            busy={checking}
            onPress={check}
          />
          <View aria-live="polite">{line !== null && <Text style={styles.text}>{line}</Text>}</View>
          <UpdateLink label="Or download it from the website" onPress={openWebsite} />
        </>
      )}
    </>
  );
}

const styles = createStyles({
  content: { alignItems: 'center', gap: space.lg },
  product: { color: colors.text, fontSize: 32, fontWeight: '800' },
  heading: { color: colors.text, fontSize: 20, fontWeight: '700', textAlign: 'center' },
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20, textAlign: 'center' },
  banner: { alignSelf: 'stretch' },
});
