import { ChevronDown, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import type { CloudScope } from '../answers/cloud-records.ts';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import { useCloudChange } from '../answers/use-cloud-change.ts';
import { CloudCommandBlock } from '../dialog/cloud-blocks.tsx';
import type { CloudAccessPoint } from './access-model.ts';
import { changeCloudPermissions, createCloudMcpEndpoint } from './access-requests.ts';
import { CloudAccessStatusBadge } from './access-status-badge.tsx';
import { buildCloudAccessPrompt, CLOUD_ACCESS_ICONS, formatCloudAccessKind } from './access-texts.ts';
import {
  buildCloudCliPermissionGroups,
  buildCloudMcpPermissionGroups,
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
  const { scope, accessPoint, isExpanded, canManage, onToggle } = props;
  const { kind, sourceProvider, status, commands, isPlaceholder = false } = accessPoint;
  const { t } = useLocalization();
  const { run, waits, isBusy, failure } = useCloudChange();
  const Icon = CLOUD_ACCESS_ICONS[kind];
  const Chevron = isExpanded ? ChevronDown : ChevronRight;
  const prompt = buildCloudAccessPrompt(scope, accessPoint, t);
  const mayCreate = isPlaceholder && kind === 'mcp' && canManage;
  return (
    <section className="cloud-access-method">
      <header>
        <Icon size={17} strokeWidth={1.75} aria-hidden />
        <div>
          <strong>{formatCloudAccessKind(kind, sourceProvider, t)}</strong>
          <small>{t(`cloud.access.method.${kind}.description`)}</small>
        </div>
        {isPlaceholder ? (
          <CloudAccessStatusBadge status={status} />
        ) : (
          <Button isCompact aria-expanded={isExpanded} onClick={onToggle}>
            {t(isExpanded ? 'cloud.access.method.hide' : 'cloud.access.method.show')}
            <Chevron className="mv-directional-icon" size={13} strokeWidth={1.75} aria-hidden />
          </Button>
        )}
        {mayCreate && (
          <Button
            isCompact
            disabled={waits}
            onClick={() => void run((request) => createCloudMcpEndpoint(request, scope))}
          >
            {t(isBusy ? 'cloud.access.method.mcp.creating' : 'cloud.access.method.mcp.create')}
          </Button>
        )}
      </header>
      {isPlaceholder && failure && (
        <p role="alert" dir="auto">
          {t('cloud.message.create-mcp-failed', { detail: explainCloudFailure(failure, t) })}
        </p>
      )}
      {!isPlaceholder && (
        <div className="cloud-access-prompt">
          <pre dir="auto">{buildCloudAccessPrompt(scope, accessPoint, t, { hidesKeys: true })}</pre>
          <CopyButton
            label={t(kind === 'mcp' ? 'cloud.access.copyWithKey' : 'cloud.access.copyPrompt')}
            text={prompt}
          />
        </div>
      )}
      {isExpanded && !isPlaceholder && (
        <>
          {kind !== 'mcp' &&
            commands.map(({ id, value, shown, disabled }) => (
              <CloudCommandBlock
                key={id}
                label={t(`cloud.access.command.${id}`)}
                value={value}
                {...(shown !== undefined && { shown })}
                disabled={disabled ?? false}
              />
            ))}
          <Permissions {...props} />
        </>
      )}
    </section>
  );
}

function Permissions({ scope, accessPoint, canManage }: CloudAccessMethodCardProps): ReactNode {
  const { t } = useLocalization();
  const { run, waits, failure } = useCloudChange();
  const { kind, connector, endpoint } = accessPoint;
  if (kind !== 'cli' && kind !== 'mcp') return null;
  const isWritable = scope.max_mode === 'rw' && endpoint?.accesses.every(({ readonly }) => readonly) !== true;
  const isAgent = kind === 'mcp';
  const allowed = isAgent
    ? readCloudMcpAllowedTools(endpoint?.tools_config ?? {})
    : readCloudCliAllowed(connector?.config ?? {});
  const hasRecord = connector !== undefined || endpoint !== undefined;
  return (
    <CloudAccessPermissionPanel
      groups={(isAgent ? buildCloudMcpPermissionGroups : buildCloudCliPermissionGroups)(isWritable)}
      allowed={hasRecord ? allowed : new Set()}
      isPending={waits}
      canUpdate={canManage && hasRecord}
      note={
        hasRecord
          ? t(isAgent ? 'cloud.access.permissions.mcpPolicyFooter' : 'cloud.access.permissions.cliFooter')
          : t(`cloud.message.${isAgent ? 'mcp' : 'cli'}-unavailable`)
      }
      error={failure && t('cloud.message.update-config-failed', { detail: explainCloudFailure(failure, t) })}
      onUpdate={(changes) =>
        void run((request) => changeCloudPermissions(request, scope.target.project_id, accessPoint, changes))
      }
    />
  );
}
