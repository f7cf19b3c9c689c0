import { knownOf } from '../closedLists';

const COMMUNITY_KINDS = ['social', 'company'] as const;
export type CommunityKind = (typeof COMMUNITY_KINDS)[number];
const DEFAULT_COMMUNITY_KIND: CommunityKind = 'social';

export const COMMUNITY_KIND_META: Readonly<
  Record<CommunityKind, { readonly label: string; readonly description: string }>
> = {
  social: { label: 'Community', description: 'Several chat and voice channels, roles and invite links.' },
  company: {
    label: 'Company',
    description: 'Everything a community has, plus job titles, departments and an org chart.',
  },
};

/** A kind that this version doesn't know is treated as the plain one. */
export function parseCommunityKind(raw: unknown): CommunityKind {
  return knownOf(COMMUNITY_KINDS, raw, DEFAULT_COMMUNITY_KIND);
}

/** Working time, and the rights that go with it, exist only in companies. */
export function isCompanyCommunity(raw: unknown): boolean {
  return parseCommunityKind(raw) === 'company';
}
