import { describe, expect, test } from 'vitest';
import { parseCommunityKind } from './communityKinds';
import { extractInviteCode, extractInviteCodes, inviteRejectSentence, inviteRejectText } from './invites';
import { clampKickLockoutMs, isLockoutActive, lockoutRemainingText } from './lockout';
import {
  ALL_PERMS,
  apartPermsFor,
  BOT_ALLOWED_PERMS,
  bitsLostByRoleEdit,
  botActsInChannel,
  COMPANY_ONLY_PERMS,
  computeChannelPerms,
  computeMaxRank,
  computePerms,
  hasPerm,
  PERM,
  permKeyFor,
  permSectionsFor,
  resolveMask,
  rolePermRowState,
} from './permissions';

const { VIEW, POST, KICK, ADMINISTRATOR } = PERM;
const everyone = { id: 'e', rank: 0, permissions: VIEW | POST, managed: true };
const a = { id: 'a', rank: 3, permissions: KICK };
const b = { id: 'b', rank: 3, permissions: 0 };
const admin = { id: 'x', rank: 9, permissions: ADMINISTRATOR };
const member = (...ids: string[]) => ({
  isOwner: false,
  roles: [b, admin, a, everyone],
  assignedRoleIds: new Set(ids),
});

describe('rights', () => {
  test('named masks hold the agreed bits', () => {
    expect([ALL_PERMS, BOT_ALLOWED_PERMS, COMPANY_ONLY_PERMS]).toEqual([16777215, 2097187, 1032192]);
    expect([permKeyFor(2048), permKeyFor(6)]).toEqual(['ADMINISTRATOR', '6']);
  });

  test('a mask must hold every bit; a channel mask of 0 counts', () => {
    expect([hasPerm(undefined, VIEW), hasPerm(3, 3), hasPerm(1, 3)]).toEqual([false, true, false]);
    const perms = { community: 3, channels: new Map([['c', 0]]) };
    expect([resolveMask(perms, 'c'), resolveMask(perms, 'd'), resolveMask(perms), resolveMask(null)]).toEqual(
      [0, 3, 3, 0],
    );
  });

  test('come from managed and assigned roles', () => {
    expect(computePerms(member())).toBe(VIEW | POST);
    expect(computePerms(member('a'))).toBe(VIEW | POST | KICK);
    expect(computePerms(member('x'))).toBe(ALL_PERMS);
    expect([computeMaxRank(member()), computeMaxRank(member('a'))]).toEqual([0, 3]);
    expect(computeMaxRank({ ...member(), isOwner: true })).toBe(Number.POSITIVE_INFINITY);
  });

  test('in a channel, the later of two equal ranks decides and administrators are never restricted', () => {
    const overrides = [
      { roleId: 'b', allow: POST, deny: VIEW },
      { roleId: 'a', allow: VIEW, deny: POST },
      { roleId: 'e', allow: ADMINISTRATOR, deny: 0 },
    ];
    expect(computeChannelPerms({ ...member('a', 'b'), overrides })).toBe(POST | KICK | ADMINISTRATOR);
    expect(computeChannelPerms({ ...member('x', 'b'), overrides })).toBe(ALL_PERMS);
  });

  test('an editor sees what saving a role would take from them', () => {
    const edit = (roleId: string, ...ids: string[]) =>
      bitsLostByRoleEdit({ ...member(...ids), roleId, draft: 0 });
    expect([edit('a', 'a'), edit('a'), edit('a', 'a', 'x')]).toEqual([KICK, 0, 0]);
    expect(edit('x', 'x')).toBe(ALL_PERMS & ~(VIEW | POST));
  });

  test('a row of the role editor tells why it is on and why it is locked', () => {
    const row = { draft: ADMINISTRATOR, everyone: POST, editable: true, grantable: ALL_PERMS };
    expect(rolePermRowState(KICK, row)).toEqual({
      granted: false,
      effective: true,
      via: 'administrator',
      locked: true,
      lockReason: 'implied',
    });
    expect(rolePermRowState(ADMINISTRATOR, row)).toMatchObject({ granted: true, via: null, locked: false });
    expect(rolePermRowState(POST, { ...row, draft: 0 })).toMatchObject({ via: 'everyone', locked: false });
    expect(rolePermRowState(KICK, { ...row, grantable: POST }).lockReason).toBe('not-grantable');
    expect(rolePermRowState(KICK, { editable: false }).lockReason).toBe('read-only');
  });

  test('only companies have the company section', () => {
    const counts = (company: boolean) => permSectionsFor(company).map((s) => s.perms.length);
    expect([counts(false), counts(true)]).toEqual([
      [3, 3, 4, 5],
      [3, 3, 4, 5, 6],
    ]);
    expect(apartPermsFor(false).map((row) => row.bit)).toEqual([ADMINISTRATOR]);
    expect(['company', 'Company', '', undefined].map(parseCommunityKind)).toEqual([
      'company',
      'social',
      'social',
      'social',
    ]);
  });

  test.each([
    [{}, [true, false, false]],
    [{ scoped: true }, [false, false, false]],
    [{ channelIds: ['p', 'v'] }, [true, true, false]],
    [{ scoped: true, channelIds: ['p'] }, [false, true, false]],
    [{ permissions: POST }, [false, false, false]],
  ])('a bot with %j acts in public, private and voice channels: %j', (bot, acts) => {
    const channels = [
      { id: 't', kind: 'text' },
      { id: 'p', kind: 'text', private: true },
      { id: 'v', kind: 'voice' },
    ];
    expect(channels.map((c) => botActsInChannel({ permissions: VIEW, ...bot }, c))).toEqual(acts);
  });
});

describe('invites', () => {
  test('a typed code or pasted link gives its code', () => {
    expect(extractInviteCode(' ab-7k 2qf9 ')).toBe('AB7K2QF9');
    expect(extractInviteCode('see https://chat.example/invite/ab12?x=1')).toBe('AB12');
    expect(extractInviteCode('')).toBe('');
  });

  test('a message gives the codes of the app and of this server only', () => {
    const text =
      'https://chat.example:81/invite/zz1 HTTPS://Chat.Example:81/INVITE/AB12 rozerivu://invite/ab12 https://chatXexample:81/invite/no';
    expect(extractInviteCodes(text, ' wss://chat.example:81/socket')).toEqual(['AB12', 'ZZ1']);
    expect(extractInviteCodes(text, 'https://chat.example:81', 1)).toEqual(['AB12']);
    expect(extractInviteCodes(text)).toEqual(['AB12']);
    expect(extractInviteCodes(`rozerivu://invite/${'a'.repeat(20)}`)).toEqual(['A'.repeat(16)]);
  });

  test('refusals fall back to "invalid" and name the time left', () => {
    expect(inviteRejectText('constructor', null, 0)).toBe('Invalid invite');
    expect(inviteRejectText('locked-out', undefined, 0)).toBe("You can't rejoin this community yet");
    expect(inviteRejectText('locked-out', 3_600_000, 0)).toBe('You can rejoin in 1 hour');
    expect(inviteRejectSentence('locked-out', 120_000, 0)).toMatch(
      /community\. You can rejoin in 2 minutes\.$/,
    );
  });

  test.each([
    [-5, '1 minute'],
    [0.5, '1 minute'],
    [59 + 1 / 60, '1 hour'],
    [90, '2 hours'],
    [23.5 * 60, '1 day'],
    [25 * 60, '2 days'],
  ])('%d minutes of lockout read "%s"', (minutes, text) => {
    expect(lockoutRemainingText(minutes * 60_000, 0)).toBe(text);
  });

  test('lockouts are held to their bounds', () => {
    expect([0, Number.NaN, undefined, 30_000, 90_000.7, 15_000_000_000].map(clampKickLockoutMs)).toEqual([
      null,
      null,
      null,
      60_000,
      90_000,
      2_592_000_000,
    ]);
    expect([isLockoutActive(null, 5), isLockoutActive(5, 5), isLockoutActive(6, 5)]).toEqual([
      true,
      false,
      true,
    ]);
  });
});
