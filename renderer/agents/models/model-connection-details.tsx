import { RefreshCw } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import type {
  ConnectionModel,
  ModelCatalogSnapshot,
  ModelConnection,
} from '#shared/agents/models/model-connections.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { StatusBadge } from '#ui/kit/controls/status-badge.tsx';
import { DesktopSettingsValueRow } from '../../settings/settings-parts.tsx';

interface ModelConnectionDetailsProps {
  readonly connection: ModelConnection;
  readonly catalog: ModelCatalogSnapshot;
  readonly busy: boolean;
  readonly onEdit: () => void;
  readonly onRefresh: () => void;
  readonly onVerify: (modelId: string) => void;
  readonly onRemove: () => void;
}

export function ModelConnectionDetails(props: ModelConnectionDetailsProps): ReactNode {
  const { connection, catalog, busy, onEdit, onRefresh, onVerify, onRemove } = props;
  const { t } = useLocalization();
  const { models, status, complete } = catalog;
  const [isRemoving, setRemoving] = useState(false);
  const [verifiedId, setVerifiedId] = useState<string | null>(null);
  return (
    <div className="model-connection-details">
      <DesktopSettingsValueRow
        label={t('settings.modelConnections.sourceKind')}
        value={t(`settings.modelConnections.source.${connection.sourceKind}`)}
      />
      <DesktopSettingsValueRow
        label={t('settings.modelConnections.apiKey')}
        value={t(
          connection.credentialConfigured
            ? 'settings.modelConnections.keyConfigured'
            : 'settings.modelConnections.noKey',
        )}
        action={
          <Button tone="quiet" disabled={busy} onClick={onEdit}>
            {t('settings.modelConnections.edit')}
          </Button>
        }
      />
      <div className="model-connection-models-heading">
        <h3>{t('settings.modelConnections.models', { count: models.length })}</h3>
        <Button
          tone="quiet"
          disabled={busy}
          leadingIcon={<RefreshCw size={13} strokeWidth={1.75} data-spinning={busy || undefined} />}
          onClick={onRefresh}
        >
          {t('settings.modelConnections.refresh')}
        </Button>
      </div>
      {status !== 'ready' && <p role="status">{t(`settings.modelConnections.status.${status}`)}</p>}
      {models.map((model) => (
        <ModelRow
          key={model.id}
          model={model}
          obstacle={findObstacle(connection, model)}
          isVerifying={busy && model.id === verifiedId}
          disabled={busy || status !== 'ready'}
          onVerify={() => {
            setVerifiedId(model.id);
            onVerify(model.id);
          }}
        />
      ))}
      {status === 'ready' && models.length === 0 && <p>{t('settings.modelConnections.modelsEmpty')}</p>}
      {models.length > 0 && <p>{t('settings.modelConnections.verificationHelp')}</p>}
      {status === 'ready' && !complete && <p>{t('settings.modelConnections.incomplete')}</p>}
      {isRemoving ? (
        <div className="model-connection-removal" role="alert">
          <p>{t('settings.modelConnections.deleteWarning')}</p>
          <Button tone="danger" disabled={busy} onClick={onRemove}>
            {t('settings.modelConnections.confirmDelete')}
          </Button>
          <Button onClick={() => setRemoving(false)}>{t('common.action.cancel')}</Button>
        </div>
      ) : (
        <Button
          className="model-connection-remove"
          tone="quiet"
          disabled={busy}
          onClick={() => setRemoving(true)}
        >
          {t('settings.modelConnections.remove')}
        </Button>
      )}
    </div>
  );
}

function ModelRow({
  model,
  obstacle,
  isVerifying,
  disabled,
  onVerify,
}: {
  readonly model: ConnectionModel;
  readonly obstacle: PageMessageId | null;
  readonly isVerifying: boolean;
  readonly disabled: boolean;
  readonly onVerify: () => void;
}): ReactNode {
  const { t } = useLocalization();
  const isVerified = model.verifiedAt !== undefined;
  const advertised = model.capabilities.tools === 'supported' ? 'advertised' : 'unverified';
  return (
    <div className="model-connection-model">
      <strong dir="auto">{model.name}</strong>
      <StatusBadge tone={isVerified ? 'success' : 'neutral'}>
        {t(`settings.modelConnections.${isVerified ? 'verified' : advertised}`)}
      </StatusBadge>
      {obstacle && <small>{t(obstacle)}</small>}
      <Button disabled={disabled || obstacle !== null} onClick={onVerify}>
        {t(`settings.modelConnections.${isVerifying ? 'working' : 'verify'}`)}
      </Button>
    </div>
  );
}

/** What the user has to tell before agents can work with the model. */
function findObstacle(
  { driver, serverToolsDisabled }: ModelConnection,
  { contextWindow }: ConnectionModel,
): PageMessageId | null {
  if (contextWindow === null) return 'settings.modelConnections.needsContext';
  return driver === 'unsloth' && !serverToolsDisabled ? 'settings.modelConnections.needsToolsOff' : null;
}
