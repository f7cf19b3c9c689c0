// The sick reports that a screen shows: the member's own, and everybody's open ones for those who handle leave.
import type { Clock } from '../../platform/clock';
import type { Community } from '../../vocabulary/community/communities';
import { isCompanyCommunity } from '../../vocabulary/community/communityKinds';
import { hasPerm, PERM } from '../../vocabulary/community/permissions';
import { createAskCycle, needsOf } from '../askCycle';
import { createAskOnce } from '../askOnce';
import type { SickReport } from '../records';
import { createScreenModel, type ScreenModel } from '../screenModel';
import type { TimeGateway } from '../timeGateway';
import { isSickReportOpen } from './sickChecks';

interface SickReportsState {
  readonly enabled: boolean;
  /** The member's own reports; undefined until loaded. */
  readonly mine: readonly SickReport[] | undefined;
  /** Loading the own reports has failed after several attempts. */
  readonly failed: boolean;
  /** The member's own report that is still open. */
  readonly current: SickReport | undefined;
  readonly open: readonly SickReport[];
  /** Open reports that nobody has acknowledged yet. */
  readonly unacked: readonly SickReport[];
  /** Open reports that nobody has acknowledged, and those with reintegration steps. */
  readonly listed: readonly SickReport[];
}

interface SickReports extends ScreenModel<SickReportsState> {
  retry(): void;
}

const hasSteps = ({ steps }: SickReport) => typeof steps === 'object' && Object.keys(steps ?? {}).length > 0;

export function createSickReports(
  gateway: TimeGateway,
  first: Community,
  clock: Clock,
  { decider = true } = {},
): SickReports {
  const { id } = first;
  const once = createAskOnce(gateway, clock);
  const cycle = createAskCycle(gateway, id, clock, () => {
    once.followLine();
    const { enabled, handles, mine, open } = read();
    const stale = gateway.time.stale.get(id);
    const ask = (scope: 'mine' | 'open') => () =>
      once.ask(`${id} sick ${scope}`, () => gateway.time.requestSickReports(id, scope));
    return needsOf(
      [enabled && (!mine || !!stale?.sickMine), 'mine', ask('mine')],
      [handles && (!open || !!stale?.sickOpen), 'open', ask('open')],
    );
  });

  function read() {
    const enabled =
      isCompanyCommunity((gateway.communities.all.get(id) ?? first).kind) &&
      gateway.features.sickReports === true;
    const mask = gateway.communities.perms.get(id)?.community;
    const decides = hasPerm(mask, PERM.APPROVE_LEAVE) || hasPerm(mask, PERM.MANAGE_LEAVE);
    const lists = gateway.time.sickReports.get(id);
    return {
      enabled,
      handles: enabled && decider && decides,
      mine: lists?.mine,
      open: lists?.open,
      hasFailed: cycle.failed.get(),
    };
  }

  const model = createScreenModel({
    sources: [gateway],
    whileOpen: [cycle],
    read,
    view({ enabled, handles, mine, open: all, hasFailed }): SickReportsState {
      const open = handles ? (all ?? []) : [];
      return {
        enabled,
        mine: enabled ? mine : undefined,
        failed: enabled && !mine && hasFailed,
        current: enabled ? mine?.find(isSickReportOpen) : undefined,
        open,
        unacked: open.filter((report) => !report.ackedBy),
        listed: open.filter((report) => !report.ackedBy || hasSteps(report)),
      };
    },
  });
  return { ...model, retry: cycle.retry };
}
