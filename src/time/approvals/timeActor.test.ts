import { expect, test } from 'vitest';
import { PERM } from '../../vocabulary/community/permissions';
import { company, member } from '../doubles/timeDesk';
import { grantScopeOf, timeActorOf, timeSubjectOf } from './timeActor';

const perms = (community: number, authority?: number) => ({
  community,
  channels: new Map(),
  ...(authority === undefined ? {} : { authority }),
});
const lead = member('lea', { roleIds: ['lead'] });

test('ranks come from the roles held, and nobody outranks the owner or an equal', () => {
  const scopeOf = (userId: string, one = member(userId)) =>
    grantScopeOf(company, timeActorOf(company, userId, perms(0), one), perms(0));
  const boss = member('boss');
  expect(scopeOf('boss').outranksMember(lead)).toBe(true);
  expect(scopeOf('boss').outranksMember(boss)).toBe(false);
  expect(scopeOf('lea', lead).outranksMember(member('ann'))).toBe(true);
  expect(scopeOf('lea', lead).outranksMember(member('lee', { roleIds: ['lead'] }))).toBe(false);
  expect(timeActorOf(company, 'lea', undefined, undefined)).toMatchObject({ perms: 0, maxRank: 0 });
  const managed = { ...company, roles: [{ ...company.roles[0]!, managed: true }] };
  expect(timeSubjectOf(managed, member('ann'))).toMatchObject({ maxRank: 5, scheduleFrom: null });
});

test('rights are granted from the authority, and an administrator grants all', () => {
  const actor = { isOwner: false, maxRank: 1 };
  expect(grantScopeOf(company, actor, perms(PERM.ADMINISTRATOR)).canGrantAll).toBe(true);
  expect(grantScopeOf(company, actor, perms(PERM.ADMINISTRATOR, PERM.VIEW)).grantable).toBe(PERM.VIEW);
});
