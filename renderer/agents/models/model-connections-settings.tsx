/*
 * Shows the user's model connections as a list that opens one at a time, or the form in its place
 * while something is being edited. What is listed comes from the announced snapshot, and
 * operations go through `run`, which keeps one per key going and holds the last failure. A save is
 * noticed by comparing the connections from before it with those announced since, so the form can
 * close before the request is answered. That answer, when it comes, may set the built-in agent's
 * model and start a verification.
 */
import { ChevronDown, ChevronRight, Globe, Laptop, Plus } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import type { SaveModelConnectionRequest } from '#shared/agents/models/connection-requests.ts';
import {
  findObstacle,
  MODEL_CONNECTION_PRESETS,
  type ModelConnection,
  type ModelConnectionCandidate,
} from '#shared/agents/models/model-connections.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import { modelRoute } from '#shared/agents/models/model-route.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { agentRoutes } from '../../preferences/preferences.ts';
import { SettingsPage, SettingsRow } from '../../settings/settings-parts.tsx';
import { failureText } from './connection-failures.ts';
import { ModelConnectionDetails } from './model-connection-details.tsx';
import { ModelConnectionForm } from './model-connection-form.tsx';
import { useModelConnections, type ModelConnectionsClient } from './use-model-connections.ts';
import './model-connections.css';

/** The page of the settings with the user's own models. */
export function ModelConnectionsSettingsView({
  client,
}: {
  readonly client: ModelConnectionsClient;
}): ReactNode {
  const { t } = useLocalization();
  const { snapshot, failure, dismissFailure, isBusy, run } = useModelConnections(client);
  const [found, setFound] = useState<readonly ModelConnectionCandidate[] | null>(null);
  /** Undefined until somebody has opened or closed one. */
  const [chosenId, setOpenId] = useState<string | null | undefined>();
  // Kept apart from the open one: it decides which head takes the focus when the list is back.
  const [savedId, setSavedId] = useState<string | null>(null);
  // Anything but null puts the form in place of the list. A connection is changed; a candidate or
  // preset is the start of a new one.
  const [edited, setEdited] = useState<ModelConnection | ModelConnectionCandidate | null>(null);
  /** The connections as they were when the form was sent. */
  const [before, setBefore] = useState<readonly ModelConnection[] | null>(null);
  // Empty also while no snapshot has arrived; `hasNone` below tells the two apart.
  const connections = snapshot?.connections ?? [];
  // Undefined opens the first connection that needs verification; null means the user closed the
  // open one, and then nothing opens by itself.
  const openId = chosenId === undefined ? connections.find(needsVerification)?.id : chosenId;

  // The answer to a save waits for whoever used the connection, and for its server. The form does not.
  const saved = before && connections.find((connection) => !before.some((old) => isSame(old, connection)));
  if (saved) {
    // Setting state while rendering makes React render again at once. Clearing `before` is what
    // ends this: the next pass finds nothing saved. With A at generation 1 before and A at 2 now,
    // A is the saved one, and so is a B that was not there.
    setBefore(null);
    setEdited(null);
    setFound(null);
    setOpenId(saved.id);
    setSavedId(saved.id);
  }

  async function save(request: SaveModelConnectionRequest): Promise<ModelConnectionErrorCode | null> {
    // Must come before the request, since the announcement can overtake the answer.
    setBefore(connections);
    const result = await run('save', () => client.save(request));
    if (!result.ok) {
      // A refused save must end the comparison, or the next change from any window would pass for
      // this save and close the form.
      setBefore(null);
      return result.code;
    }
    const known = result.value.connections;
    // A new connection has no id in the request, so it is taken from the end of the list.
    const connection = request.id === null ? known.at(-1) : known.find(({ id }) => id === request.id);
    if (connection) beginWith(connection);
    return null;
  }

  /** Whoever has just named a model, or has only one, wants to work with it. */
  function beginWith(connection: ModelConnection): void {
    const { id, configGeneration: expectedGeneration, defaultModelId, manualModelId, models } = connection;
    // The route is set at once, whether or not the model still has to be verified.
    if (defaultModelId !== null) {
      agentRoutes.set({ [BUILT_IN_AGENT]: { model: modelRoute(id, defaultModelId) } });
    }
    // Default first, then the model typed in by hand, then an only one. Three models and neither
    // name give null, and nothing is verified.
    const wantedId = defaultModelId ?? manualModelId ?? (models.length === 1 ? models[0]!.id : null);
    const wanted = models.find((model) => model.id === wantedId);
    // Goes on only if verification is the obstacle: a usable model needs none, and another
    // obstacle has to be removed by the user.
    if (!wanted || findObstacle(connection, wanted) !== 'MODEL_VERIFICATION_REQUIRED') return;
    // Runs under the connection's id, so its details show as busy, and is not awaited, so the form
    // gets its answer without it.
    void run(id, () => client.verify({ id, expectedGeneration, modelId: wanted.id }));
  }

  async function findServers(): Promise<void> {
    // `discover` is handed over without its client, so it must not depend on `this`. A failed or
    // busy search leaves null, which keeps the "nothing found" text away.
    const result = await run('discover', client.discover);
    setFound(result.ok ? result.value : null);
  }
  const hasNone = snapshot?.connections.length === 0;
  // Searches unasked once the list is known to be empty, also after the last connection is
  // removed. It goes past `run`, so neither a busy button nor a failure is shown for it.
  useEffect(() => {
    if (hasNone) void client.discover().then((result) => setFound(result.ok ? result.value : null));
  }, [client, hasNone]);

  // The failure of a save would otherwise stand over the list. A save under way is not stopped,
  // and its connection still opens when it arrives.
  function closeForm(): void {
    setEdited(null);
    dismissFailure();
  }

  if (edited) {
    const isEdited = ({ id }: ModelConnection) => 'id' in edited && id === edited.id;
    // Looked up in the current snapshot, since `edited` is a copy from when Edit was pressed.
    // Candidates and presets have no id and get an empty list.
    const models = connections.find(isEdited)?.models ?? [];
    return <ModelConnectionForm start={edited} models={models} onSave={save} onClose={closeForm} />;
  }
  // Servers already connected are left out by their exact address. If the only one found is
  // connected, this is empty while `found` is not, and the text with the count appears.
  const offered = found?.filter(({ baseUrl }) => !connections.some((one) => one.baseUrl === baseUrl)) ?? [];
  return (
    <SettingsPage
      title={t('settings.modelConnections.title')}
      detail={t('settings.modelConnections.detail')}
      action={
        <div className="model-connection-actions">
          <Button tone="quiet" disabled={isBusy('discover')} onClick={() => void findServers()}>
            {t('settings.modelConnections.find')}
          </Button>
          <Button
            leadingIcon={<Plus size={14} strokeWidth={1.75} />}
            onClick={() => setEdited(MODEL_CONNECTION_PRESETS.at(-1)!)}
          >
            {t('settings.modelConnections.add')}
          </Button>
        </div>
      }
    >
      {failure && (
        <p className="desktop-utility-empty danger" role="alert">
          {t(failureText(failure))}
        </p>
      )}
      {connections.map((connection) => {
        // Verify and remove name the generation the user has on screen; a refresh needs the id
        // alone.
        const { id, configGeneration: expectedGeneration } = connection;
        const refresh = () => void run(id, () => client.refresh({ id }));
        return (
          <ConnectionItem
            key={id}
            connection={connection}
            isOpen={id === openId}
            isSaved={id === savedId}
            onToggle={() => {
              setOpenId(id === openId ? null : id);
              // The models of an unread connection are fetched on the click. If an operation with
              // this id is running, `run` turns the refresh away without showing a failure.
              if (connection.status === 'unread') refresh();
            }}
          >
            <ModelConnectionDetails
              connection={connection}
              busy={isBusy(id)}
              onEdit={() => setEdited(connection)}
              onRefresh={refresh}
              onVerify={(modelId) => void run(id, () => client.verify({ id, expectedGeneration, modelId }))}
              onRemove={() => void run(id, () => client.remove({ id, expectedGeneration }))}
            />
          </ConnectionItem>
        );
      })}
      {offered.map((candidate) => (
        <SettingsRow
          key={candidate.baseUrl}
          icon={<Laptop size={15} strokeWidth={1.75} />}
          label={candidate.name}
          detail={t('settings.modelConnections.found')}
        >
          <Button tone="primary" onClick={() => setEdited(candidate)}>
            {t('settings.modelConnections.connect')}
          </Button>
        </SettingsRow>
      ))}
      {found && offered.length === 0 && !isBusy('discover') && (
        <p className="desktop-utility-empty" role="status">
          {t('settings.modelConnections.nothingFound', { count: connections.length })}
        </p>
      )}
    </SettingsPage>
  );
}

function ConnectionItem({
  connection,
  isOpen,
  isSaved,
  onToggle,
  children,
}: {
  readonly connection: ModelConnection;
  readonly isOpen: boolean;
  /** Whoever has saved it goes on here. */
  readonly isSaved: boolean;
  readonly onToggle: () => void;
  /** Shown when it is open. */
  readonly children: ReactNode;
}): ReactNode {
  const { t } = useLocalization();
  // A failure takes the place of the summary, and the number of models is given only after the
  // list was read, so that an unread one does not claim to have none.
  const { name, driver, sourceKind, errorCode, isRead, models } = connection;
  const Icon = sourceKind === 'local' ? Laptop : Globe;
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  // Each driver of a connection that is not managed must have a preset, or this lookup throws
  // while rendering.
  const server =
    sourceKind === 'managed'
      ? t('settings.modelConnections.source.managed')
      : MODEL_CONNECTION_PRESETS.find((preset) => preset.driver === driver)!.name;
  return (
    <div className="model-connection">
      <button
        ref={isSaved ? takeFocus : undefined}
        type="button"
        className="model-connection-head"
        aria-expanded={isOpen}
        onClick={onToggle}
      >
        <Icon size={15} strokeWidth={1.75} />
        <span className="desktop-settings-row-label">
          <span dir="auto">{name}</span>
          {errorCode ? (
            <small data-failed>{t(failureText(errorCode))}</small>
          ) : (
            <small>
              {isRead ? t('settings.modelConnections.summary', { server, count: models.length }) : server}
            </small>
          )}
        </span>
        <Chevron size={15} strokeWidth={1.75} />
      </button>
      {isOpen && children}
    </div>
  );
}

/**
 * Stands outside the component so that it stays the same function: React calls a ref again when it
 * changes, and an inline one would pull the focus back on every render.
 */
function takeFocus(button: HTMLButtonElement | null): void {
  button?.focus();
}

/** It has models, and agents cannot work with any yet. */
function needsVerification(connection: ModelConnection): boolean {
  const obstacles = connection.models.map((model) => findObstacle(connection, model));
  // Null stands for a usable model. One unverified beside one usable gives false, two unverified
  // give true, and no models at all give false.
  return obstacles.includes('MODEL_VERIFICATION_REQUIRED') && !obstacles.includes(null);
}

function isSame(one: ModelConnection, other: ModelConnection): boolean {
  // The generation counts too, as an edited connection keeps its id. A new status or model list
  // alone does not make it another.
  return one.id === other.id && one.configGeneration === other.configGeneration;
}
