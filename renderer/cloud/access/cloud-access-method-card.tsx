/*
 * Draws one way into a folder as a card: a head that is always there, and a body with commands and
 * rights when unfolded. A way that exists can be copied as instructions and unfolded; a
 * placeholder shows its status and, for an agent, a button that creates it. Creating and switching
 * rights both go through useCloudChange, which hands over the request function and reports whether
 * the change is busy or has failed. Which card is unfolded is the parent's to know: this one just
 * calls onToggle.
 */
import { Check, ChevronDown, ChevronRight, Copy } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { useCopying } from '#ui/kit/hooks/use-copying.ts';
import type { CloudScope } from '../answers/cloud-records.ts';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import { useIsOffline } from '../answers/cloud.ts';
import { useCloudChange } from '../answers/use-cloud-change.ts';
import { CloudCommandBlock } from './cloud-command-block.tsx';
import type { CloudAccessPoint } from './access-model.ts';
import { changeCloudPermissions, createCloudMcpEndpoint } from './access-requests.ts';
import { CloudAccessStatusBadge } from './access-status-badge.tsx';
import { buildCloudAccessPrompt, CLOUD_ACCESS_ICONS, formatCloudAccessKind } from './access-texts.ts';
import {
  buildCloudCliPermissionGroups,
  buildCloudMcpPermissionGroups,
  mayChangeFiles,
  readCloudCliAllowed,
  readCloudMcpAllowedTools,
} from './access-permissions.ts';
import { CloudAccessPermissionPanel } from './cloud-access-permission-panel.tsx';

interface CloudAccessMethodCardProps {
  readonly scope: CloudScope;
  readonly accessPoint: CloudAccessPoint;
  readonly isExpanded: boolean;
  readonly canManage: boolean;
  readonly onToggle: () => void;
}

/** Explains one way into a folder, with what has to be pasted elsewhere. */
export function CloudAccessMethodCard(props: CloudAccessMethodCardProps): ReactNode {
  const { scope, accessPoint, isExpanded, onToggle } = props;
  const { kind, sourceProvider, commands, endpoint, isPlaceholder } = accessPoint;
  const { t } = useLocalization();
  const Icon = CLOUD_ACCESS_ICONS[kind];
  const Chevron = isExpanded ? ChevronDown : ChevronRight;
  // A placeholder stays shut even if isExpanded is true. For a way without commands the hint of
  // its key takes their place, and a missing or empty hint gives way to the text that the
  // connection is being prepared.
  return (
    <section className="cloud-access-method">
      <header>
        <Icon size={17} strokeWidth={1.75} aria-hidden />
        <div>
          <strong>{formatCloudAccessKind(kind, sourceProvider, t)}</strong>
          <small>{t(`cloud.access.method.${kind}.description`)}</small>
        </div>
        {isPlaceholder ? (
          <Placeholder {...props} />
        ) : (
          <>
            <CopyInstructions scope={scope} accessPoint={accessPoint} />
            <Button
              isCompact
              aria-expanded={isExpanded}
              leadingIcon={
                <Chevron className="mv-directional-icon" size={13} strokeWidth={1.75} aria-hidden />
              }
              onClick={onToggle}
            >
              {t(isExpanded ? 'cloud.access.method.hide' : 'cloud.access.method.show')}
            </Button>
          </>
        )}
      </header>
      {isExpanded && !isPlaceholder && (
        <>
          {commands.map((command) => (
            <CloudCommandBlock key={command.id} {...command} />
          ))}
          {commands.length === 0 && (
            <p dir="auto">{endpoint?.api_key_hint || t('cloud.access.connectionPreparing')}</p>
          )}
          <Permissions {...props} />
        </>
      )}
    </section>
  );
}

/** For a colleague, or for an agent. */
function CopyInstructions({
  scope,
  accessPoint,
}: Pick<CloudAccessMethodCardProps, 'scope' | 'accessPoint'>): ReactNode {
  const { t } = useLocalization();
  const { isCopied, copy } = useCopying();
  const Icon = isCopied ? Check : Copy;
  // The instructions for an agent carry its connection, which may hold the key, and the label says
  // so beforehand.
  const label = t(accessPoint.kind === 'mcp' ? 'cloud.access.copyWithKey' : 'cloud.access.copyPrompt');
  return (
    <Button
      isCompact
      leadingIcon={<Icon size={13} strokeWidth={1.75} aria-hidden />}
      onClick={() => copy(buildCloudAccessPrompt(scope, accessPoint, t))}
    >
      {isCopied ? t('common.action.copied') : label}
    </Button>
  );
}

/** What the folder could have besides. */
function Placeholder({ scope, accessPoint, canManage }: CloudAccessMethodCardProps): ReactNode {
  const { t } = useLocalization();
  // The button is shut by waits; isBusy just changes its words.
  const { run, waits, isBusy, failure } = useCloudChange();
  return (
    <>
      <CloudAccessStatusBadge status={accessPoint.status} />
      {accessPoint.kind === 'mcp' && canManage && (
        <Button
          isCompact
          disabled={waits}
          onClick={() => void run((request) => createCloudMcpEndpoint(request, scope))}
        >
          {t(isBusy ? 'cloud.access.method.mcp.creating' : 'cloud.access.method.mcp.create')}
        </Button>
      )}
      {failure && (
        <p role="alert" dir="auto">
          {t('cloud.message.create-mcp-failed', { detail: explainCloudFailure(failure, t) })}
        </p>
      )}
    </>
  );
}

function Permissions({ scope, accessPoint, canManage }: CloudAccessMethodCardProps): ReactNode {
  const { t } = useLocalization();
  const isOffline = useIsOffline();
  const { run, isBusy, failure } = useCloudChange();
  const { kind, connector, endpoint } = accessPoint;
  // Other kinds have no rights to switch here. The return comes after the hooks, which React needs
  // in the same order at each render.
  if (kind !== 'cli' && kind !== 'mcp') return null;
  const isWritable = mayChangeFiles(scope, accessPoint);
  const isAgent = kind === 'mcp';
  // The empty objects only give the readers something to read when there is no record; their
  // result is then replaced by an empty set below.
  const allowed = isAgent
    ? readCloudMcpAllowedTools(endpoint?.tools_config ?? {})
    : readCloudCliAllowed(connector?.config ?? {});
  const hasRecord = connector !== undefined || endpoint !== undefined;

  // The first reason that holds is given: a missing record before a missing right, and that before
  // being offline. The same three make canUpdate false, so a panel that is locked says why.
  function explain(): string {
    if (!hasRecord) return t(`cloud.message.${isAgent ? 'mcp' : 'cli'}-unavailable`);
    if (!canManage) return t('cloud.settings.readOnly');
    if (isOffline) return t('cloud.offline');
    return t(isAgent ? 'cloud.access.permissions.mcpPolicyFooter' : 'cloud.access.permissions.cliFooter');
  }

  // The changes hold just what was switched. changeCloudPermissions applies them to rights that it
  // reads anew, so the set shown here is never sent. As long as nothing went wrong, failure is
  // null and so becomes the panel's null error.
  return (
    <CloudAccessPermissionPanel
      groups={(isAgent ? buildCloudMcpPermissionGroups : buildCloudCliPermissionGroups)(isWritable)}
      allowed={hasRecord ? allowed : new Set()}
      isPending={isBusy}
      canUpdate={canManage && hasRecord && !isOffline}
      note={explain()}
      error={failure && t('cloud.message.update-config-failed', { detail: explainCloudFailure(failure, t) })}
      onUpdate={(changes) =>
        void run((request) => changeCloudPermissions(request, scope.target.project_id, accessPoint, changes))
      }
    />
  );
}
