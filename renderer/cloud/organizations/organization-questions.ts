/*
 * Defines what the cloud is asked about organizations: which there are, who belongs to one and
 * what the user may do in it. Each question joins a path to a function that picks the needed
 * fields from the answer, so that components work with typed records.
 */
import { codedError } from '#shared/coded-error.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { CloudQuestion } from '../answers/cloud-answers.ts';
import { read } from '../answers/cloud-questions.ts';
import { requireList, requireText, textOf } from '../answers/cloud-records.ts';

export interface CloudOrganization {
  readonly id: string;
  readonly name: string;
}

export interface CloudMember {
  /** Empty where the service doesn't say whose account it is. */
  readonly user_id: string;
  readonly email: string;
  readonly display_name: string;
  readonly avatar_url: string;
  readonly role: string;
}

/**
 * An id such as a/b becomes a%2Fb and stays one step of the path.
 */
const pathOf = (organizationId: string) => `/organizations/${encodeURIComponent(organizationId)}`;

export const listCloudOrganizations: CloudQuestion<readonly CloudOrganization[]> = read(
  '/organizations/',
  (value) => requireList(value, (one) => ({ id: requireText(one, 'id'), name: textOf(one, 'name') })),
);

export const listCloudOrganizationMembers = (organizationId: string) =>
  read(`${pathOf(organizationId)}/members`, (value): readonly CloudMember[] =>
    requireList(value, (member) => ({
      user_id: textOf(member, 'user_id'),
      email: textOf(member, 'email'),
      display_name: textOf(member, 'display_name'),
      avatar_url: textOf(member, 'avatar_url'),
      role: textOf(member, 'role'),
    })),
  );

/** What the user may do there: the role of this account, and of no other. */
export const getCloudOrganizationAccess = (organizationId: string, userId: string) =>
  read(`${pathOf(organizationId)}/access`, (value) => {
    const access = fieldsOf(value);
    // Both ids have to be the ones that were asked about. Otherwise the role of another account or
    // organization would decide whether the team page offers to invite people.
    if (access['org_id'] !== organizationId || access['user_id'] !== userId) {
      throw codedError('CLOUD_ANSWER_UNREADABLE', 'Organization access context mismatch.');
    }
    return { role: textOf(access, 'role') };
  });
