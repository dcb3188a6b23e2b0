/*
 * Shows the members of one organization and leads to its page in the browser for everything else.
 * The organization has to be settled first, by the hook or through the selector, because the
 * questions about members and access need its id. The role in the access answer decides whether
 * the invite button appears, while the button for the full page only needs an address to open.
 * Until an organization is settled, a note takes the place of the list.
 */
import { ExternalLink, UserPlus } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { useCloud, useCloudAnswer } from '../answers/cloud.ts';
import { CloudAnswered, CloudPage } from '../dialog/cloud-page.tsx';
import { CloudOrganizationSelector } from './cloud-organization-selector.tsx';
import './cloud-team-page.css';
import {
  getCloudOrganizationAccess,
  listCloudOrganizationMembers,
  type CloudMember,
} from './organization-questions.ts';
import { useCloudOrganizations } from './use-cloud-organizations.ts';

/**
 * Roles with a translation of their own. MemberRow shows any other role as the service sent it.
 */
const KNOWN_ROLES = ['owner', 'admin', 'member', 'viewer'] as const;

/** Who belongs to an organization. People are invited on its page in the browser. */
export function CloudTeamPage(): ReactNode {
  const { t } = useLocalization();
  const { account, desktop } = useCloud();
  const { session, webOrigin } = useStoreState(account);
  const organizations = useCloudOrganizations('remembered');
  const { answer, organization } = organizations;
  // Without an organization the question is null, but the hook is still called, as React needs the
  // same hooks in the same order on every render.
  const members = useCloudAnswer(organization && listCloudOrganizationMembers(organization.id));
  const userId = session?.user_id ?? '';
  // The user id goes along because the question rejects an answer about another account.
  const access = useCloudAnswer(organization && getCloudOrganizationAccess(organization.id, userId));
  const openPage = () => {
    // The organization is there whenever this runs: one button is disabled without mayOpen and the
    // other is not drawn. Encoding keeps a slash in the id from adding a step to the path.
    const page = `${webOrigin}/organizations/${encodeURIComponent(organization!.id)}/members`;
    void desktop.openExternalUrl(page).catch(() => {}); // one sees that nothing opens
  };
  const mayOpen = organization !== null && webOrigin !== null;
  return (
    <CloudPage
      title={t('cloud.route.cloud-team.label')}
      detail={t('cloud.team.description', {
        organization: organization ? bidiIsolate(organization.name) : t('cloud.organization.yours'),
      })}
      answers={[answer, members]}
      actions={
        <>
          <CloudOrganizationSelector {...organizations} />
          {access.value && access.value.role !== 'viewer' && (
            <Button
              tone="primary"
              leadingIcon={<UserPlus size={14} strokeWidth={1.75} />}
              disabled={!mayOpen}
              onClick={openPage}
            >
              {t('cloud.team.inviteMember')}
            </Button>
          )}
        </>
      }
    >
      <CloudAnswered answer={answer} label={t('cloud.loading.organizations')}>
        {(all) =>
          organization ? (
            <CloudAnswered answer={members} label={t('cloud.loading.members')}>
              {(list) => (
                <ul className="cloud-members" aria-label={t('cloud.team.members')}>
                  {list.map((member, index) => (
                    <MemberRow
                      key={member.user_id || member.email || index}
                      member={member}
                      ownName={member.user_id === userId ? (session?.user_email?.split('@')[0] ?? '') : ''}
                    />
                  ))}
                </ul>
              )}
            </CloudAnswered>
          ) : (
            <p className="cloud-members-note">
              {t(
                all.length === 0 ? 'cloud.initialize.noOrganization' : 'cloud.organization.selectionRequired',
              )}
            </p>
          )
        }
      </CloudAnswered>
      {mayOpen && (
        <Button
          className="cloud-members-more"
          tone="quiet"
          isCompact
          leadingIcon={<ExternalLink size={13} strokeWidth={1.75} />}
          onClick={openPage}
        >
          {t('cloud.team.openFullPage')}
        </Button>
      )}
    </CloudPage>
  );
}

interface MemberRowProps {
  readonly member: CloudMember;
  /** Of the user's own account, in case the service has no name for it. */
  readonly ownName: string;
}

function MemberRow({ member, ownName }: MemberRowProps): ReactNode {
  const { t } = useLocalization();
  const { email, display_name: displayName, avatar_url: avatar, role } = member;
  // Missing texts are empty strings, so this needs || where ?? would stop at the first one. The
  // last fallback also gives the round letter something to start from. That letter takes two units
  // of the string for a character above 0xffff, as one unit would be half of it.
  const name = displayName || email || ownName || t('cloud.team.cloudUser');
  // Starts from the address, so an empty one or one without https shows the letter at once. A
  // picture that fails to load switches to the letter for as long as the row stays mounted.
  const [hasPicture, setHasPicture] = useState(avatar.startsWith('https://'));
  // Finding the role in the list, not just testing for it, gives a value of the narrow type from
  // which the translation key can be built.
  const known = KNOWN_ROLES.find((one) => one === role);
  return (
    <li>
      {hasPicture ? (
        <img
          src={avatar}
          alt=""
          width={28}
          height={28}
          referrerPolicy="no-referrer"
          loading="lazy"
          onError={() => setHasPicture(false)}
        />
      ) : (
        <span aria-hidden>{name.slice(0, name.codePointAt(0)! > 0xffff ? 2 : 1).toUpperCase()}</span>
      )}
      <div>
        <strong title={name}>
          <bdi>{name}</bdi>
        </strong>
        {displayName && email && <small>{email}</small>}
      </div>
      <span dir="auto">{known ? t(`cloud.team.role.${known}`) : role}</span>
    </li>
  );
}
