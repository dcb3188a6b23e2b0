/*
 * Shows one model connection in the settings: where it comes from, its key, its models and the way
 * to remove it. It changes nothing about the connection itself; actions go out through callbacks,
 * and the busy flag that comes in disables the buttons that start them. For each model that passes
 * the search, findObstacle decides what its row says and whether it can be verified. A managed
 * connection is shown without key, verification or removal, but can still be refreshed.
 */
import { RefreshCw } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import {
  findObstacle,
  type ConnectionModel,
  type ModelConnection,
} from '#shared/agents/models/model-connections.ts';
import { holdsWords } from '#ui/core/holds-words.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { Input } from '#ui/kit/controls/field.tsx';
import { StatusBadge } from '#ui/kit/controls/status-badge.tsx';
import { DesktopSettingsValueRow } from '../../settings/settings-parts.tsx';

interface ModelConnectionDetailsProps {
  readonly connection: ModelConnection;
  readonly busy: boolean;
  readonly onEdit: () => void;
  readonly onRefresh: () => void;
  readonly onVerify: (modelId: string) => void;
  readonly onRemove: () => void;
}

/** What the user has to tell before a model can be verified. */
const OBSTACLES = {
  CONTEXT_REQUIRED: 'settings.modelConnections.needsContext',
  SERVER_TOOLS_MUST_BE_DISABLED: 'settings.modelConnections.needsToolsOff',
  MODEL_VERIFICATION_REQUIRED: null,
} as const;

/**
 * With 8 models there is no search field, with 9 there is. All models are counted, not those
 * found, so the field does not vanish while a search narrows the list.
 */
const MOST_WITHOUT_SEARCH = 8;

export function ModelConnectionDetails(props: ModelConnectionDetailsProps): ReactNode {
  const { connection, busy, onEdit, onRefresh, onVerify, onRemove } = props;
  const { t } = useLocalization();
  const { models, status, complete } = connection;
  const isOwn = connection.sourceKind !== 'managed'; // nobody sets the others up
  // Removal takes two presses: the first only sets this and brings up the warning, the second
  // calls onRemove.
  const [isRemoving, setRemoving] = useState(false);
  // Stays set after a verification has ended, so it counts only together with busy.
  const [verifiedId, setVerifiedId] = useState<string | null>(null);
  const [search, setSearch] = useState('');
  // Name and id are searched as one text, so a word may stand in either.
  const found = models.filter(({ id, name }) => holdsWords(`${name} ${id}`, search));
  // Asked of all models rather than of those found, so the hint to choose a model does not depend
  // on the search. MODEL_VERIFICATION_REQUIRED has no text in OBSTACLES, but a model with it is
  // still not usable here.
  const hasUsable = models.some((model) => findObstacle(connection, model) === null);
  // The notes below go by status and models, not by found: a search without a hit leaves the rows
  // empty but does not claim that the connection has no models. data-spinning becomes undefined
  // rather than false, because React would write false out as the attribute's value.
  return (
    <div className="model-connection-details">
      <DesktopSettingsValueRow
        label={t('settings.modelConnections.sourceKind')}
        value={t(`settings.modelConnections.source.${connection.sourceKind}`)}
      />
      {isOwn && (
        <DesktopSettingsValueRow
          label={t('settings.modelConnections.apiKey')}
          value={t(
            connection.hasKey ? 'settings.modelConnections.keyConfigured' : 'settings.modelConnections.noKey',
          )}
          action={
            <Button isCompact tone="quiet" disabled={busy} onClick={onEdit}>
              {t('settings.modelConnections.edit')}
            </Button>
          }
        />
      )}
      <div className="model-connection-models-heading">
        <h3>{t('settings.modelConnections.models', { count: models.length })}</h3>
        <Button
          isCompact
          tone="quiet"
          disabled={busy}
          leadingIcon={<RefreshCw size={13} strokeWidth={1.75} data-spinning={busy || undefined} />}
          onClick={onRefresh}
        >
          {t('settings.modelConnections.refresh')}
        </Button>
      </div>
      {status !== 'ready' && <p role="status">{t(`settings.modelConnections.status.${status}`)}</p>}
      {status === 'ready' && models.length > 0 && !hasUsable && (
        <p>{t('settings.modelConnections.chooseModel')}</p>
      )}
      {models.length > MOST_WITHOUT_SEARCH && (
        <Input
          type="search"
          aria-label={t('agent.model.search')}
          placeholder={t('agent.model.search')}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
      )}
      {found.map((model) => (
        <ModelRow
          key={model.id}
          model={model}
          obstacle={OBSTACLES[findObstacle(connection, model) ?? 'MODEL_VERIFICATION_REQUIRED']}
          isVerifying={busy && model.id === verifiedId}
          disabled={busy || status !== 'ready'}
          onVerify={
            isOwn
              ? () => {
                  // busy alone does not tell which row it is about, so the model is remembered
                  // here.
                  setVerifiedId(model.id);
                  onVerify(model.id);
                }
              : null
          }
        />
      ))}
      {status === 'ready' && models.length === 0 && <p>{t('settings.modelConnections.modelsEmpty')}</p>}
      {isOwn && models.length > 0 && <p>{t('settings.modelConnections.verificationHelp')}</p>}
      {status === 'ready' && !complete && <p>{t('settings.modelConnections.incomplete')}</p>}
      {!isOwn ? null : isRemoving ? (
        <div className="model-connection-removal" role="alert">
          <p>{t('settings.modelConnections.deleteWarning')}</p>
          <Button isCompact tone="danger" disabled={busy} onClick={onRemove}>
            {t('settings.modelConnections.confirmDelete')}
          </Button>
          <Button isCompact onClick={() => setRemoving(false)}>
            {t('common.action.cancel')}
          </Button>
        </div>
      ) : (
        <Button
          isCompact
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

/**
 * One model with its state. Without onVerify both the badge and the button are left out, so a
 * model of a managed connection shows its name and at most an obstacle.
 */
function ModelRow({
  model,
  obstacle,
  isVerifying,
  disabled,
  onVerify,
}: {
  readonly model: ConnectionModel;
  /**
   * Null for a usable model and also for one that only lacks verification. The button is open to
   * both, so a verified model can be tested again.
   */
  readonly obstacle: PageMessageId | null;
  readonly isVerifying: boolean;
  readonly disabled: boolean;
  /** Null for models that need no test. */
  readonly onVerify: (() => void) | null;
}): ReactNode {
  const { t } = useLocalization();
  const { isVerified } = model;
  // Matters only while the model is not verified. If tools is 'supported' the badge then says
  // advertised, and for any other value unverified.
  const advertised = model.capabilities.tools === 'supported' ? 'advertised' : 'unverified';
  return (
    <div className="model-connection-model">
      <strong dir="auto">{model.name}</strong>
      {onVerify && (
        <StatusBadge tone={isVerified ? 'success' : 'neutral'}>
          {t(`settings.modelConnections.${isVerified ? 'verified' : advertised}`)}
        </StatusBadge>
      )}
      {obstacle && <small>{t(obstacle)}</small>}
      {onVerify && (
        <Button isCompact disabled={disabled || obstacle !== null} onClick={onVerify}>
          {t(`settings.modelConnections.${isVerifying ? 'working' : 'verify'}`)}
        </Button>
      )}
    </div>
  );
}
