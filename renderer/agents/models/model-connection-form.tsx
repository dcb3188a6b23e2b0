/*
 * Lets the user set up a new model connection or edit an existing one. What is typed is kept in
 * one state object, and each render turns it anew into either a request to save or an error code.
 * Submitting hands a valid request to onSave; a code from the reading or from the saving becomes
 * the failure, shown at its field or beside the buttons. The next change to a field takes it away
 * again. Escape, cancel and the back button all leave through onClose.
 */
import { ArrowLeft, X } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState, type ReactNode, type SubmitEvent } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { knownErrorCode, type ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import {
  keepsTrust,
  parseSaveRequest,
  usualSourceKind,
  type SaveModelConnectionRequest,
} from '#shared/agents/models/connection-requests.ts';
import {
  MODEL_CONNECTION_PRESETS,
  MODEL_SOURCE_KINDS,
  type ConnectionModel,
  type ModelConnection,
  type ModelConnectionCandidate,
  type ModelConnectionDriver,
} from '#shared/agents/models/model-connections.ts';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { SegmentedControl } from '#ui/kit/controls/choice.tsx';
import { Field, Input, Select } from '#ui/kit/controls/field.tsx';
import { isInOpenList } from '#ui/kit/overlays/overlay-order.ts';
import { SettingsPage, SettingsSwitchRow } from '../../settings/settings-parts.tsx';
import { failureText } from './connection-failures.ts';
import './model-connections.css';

interface ModelConnectionFormProps {
  /** The one that is edited, or a server that becomes a connection. */
  readonly start: ModelConnection | ModelConnectionCandidate;
  /** Those that the edited one offers. */
  readonly models: readonly ConnectionModel[];
  /** Answers why it could not be saved. */
  readonly onSave: (request: SaveModelConnectionRequest) => Promise<ModelConnectionErrorCode | null>;
  /**
   * Called when the user leaves without saving. The form does not call it after a successful save,
   * so closing it then is up to whoever provides onSave.
   */
  readonly onClose: () => void;
}

/** What stands in the fields. */
interface Entries {
  readonly driver: ModelConnectionDriver;
  readonly name: string;
  readonly baseUrl: string;
  /**
   * Only a newly typed key. Empty means that none was typed, even if one is stored.
   */
  readonly apiKey: string;
  /** The stored key goes on to be used. */
  readonly keepsKey: boolean;
  readonly manualModelId: string;
  /**
   * Kept as text, so that an empty field can be told from a number until readRequest converts it.
   */
  readonly context: string;
  /**
   * Empty: no default model.
   */
  readonly defaultModelId: string;
  /** Empty: as the address tells. */
  readonly sourceKind: string;
  readonly serverToolsDisabled: boolean;
}

/** Enough for an agent. It counts where the server does not tell how much a model takes, and most do not. */
const USUAL_CONTEXT = '32768';

/**
 * A code listed here is shown at its field, any other, such as TIMEOUT, as an alert beside the
 * buttons. A field named here has to display errorOf, or the message would appear in neither
 * place.
 */
const FIELD_OF: Partial<Record<ModelConnectionErrorCode, keyof Entries>> = {
  INVALID_URL: 'baseUrl',
  HTTPS_REQUIRED: 'baseUrl',
  INVALID_CONFIGURATION: 'name',
  INVALID_CONTEXT: 'context',
  INVALID_KEY: 'apiKey',
  KEY_CONFIRMATION_REQUIRED: 'apiKey',
  SECURE_STORAGE_UNAVAILABLE: 'apiKey',
};

export function ModelConnectionForm({ start, models, onSave, onClose }: ModelConnectionFormProps): ReactNode {
  const { t } = useLocalization();
  // Only a stored connection has an id. Null means that a new one is being made.
  const connection = 'id' in start ? start : null;
  // Read once, when the form appears. A later change of start does not overwrite what the user has
  // typed.
  const [entries, setEntries] = useState(() => readEntries(start));
  const [failure, setFailure] = useState<ModelConnectionErrorCode | null>(null);
  const [isSaving, setSaving] = useState(false);
  // A string is the code of what is wrong with the entries. It is not shown while typing, only
  // once the user submits.
  const request = readRequest(connection, entries);
  useEscape(onClose);
  // Can be judged only for an existing connection and entries that can be read; otherwise there is
  // no warning.
  const endsConversations = connection && typeof request !== 'string' && !keepsTrust(connection, request);

  const form = useRef<HTMLFormElement>(null);
  // Whoever has forgotten something goes on there.
  useEffect(() => {
    // Runs after the render that marks the field, so the mark can be found. A failure that belongs
    // to no field finds nothing, and the focus stays where it is.
    if (failure !== null) form.current!.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus();
  }, [failure]);

  // Builds on the entries of the current render. Fields that change together must go into one
  // call, since a second call in the same event would put back what the first has changed.
  function change(next: Partial<Entries>): void {
    setEntries({ ...entries, ...next });
    setFailure(null);
  }

  /** What still stands as the kind before proposed it, the new one proposes too. */
  function chooseDriver(driver: ModelConnectionDriver): void {
    // A name typed by the user differs from that of the former preset and stays, while an
    // untouched one is replaced. The address is judged separately, so one may change without the
    // other.
    const before = presetOf(entries.driver);
    const { name, baseUrl } = presetOf(driver);
    change({
      driver,
      ...(entries.name === before.name && { name }),
      ...(entries.baseUrl === before.baseUrl && { baseUrl }),
    });
  }

  async function save(event: SubmitEvent): Promise<void> {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault();
    // Entries that cannot be read never reach onSave.
    if (typeof request === 'string') return setFailure(request);
    setSaving(true);
    // Null, the answer to a successful save, clears the failure.
    setFailure(await onSave(request));
    setSaving(false);
  }

  // False for each field but the one that the failure belongs to, so a message stands at one field
  // at most.
  const errorOf = (field: keyof Entries) =>
    failure !== null && FIELD_OF[failure] === field && t(failureText(failure));
  // What the plain text fields have in common. The key has its own input, as it is masked and can
  // be forgotten.
  const text = (field: 'name' | 'baseUrl' | 'manualModelId' | 'context') => ({
    value: entries[field],
    spellCheck: false,
    onChange: ({ target }: { readonly target: HTMLInputElement }) => change({ [field]: target.value }),
  });
  // noValidate keeps the browser's own checks away, so that problems are reported through failure.
  // While sourceKind is empty, the select shows the kind derived from server and address and
  // follows them; picking an option fixes it.
  return (
    <SettingsPage
      title={connection ? connection.name : t('settings.modelConnections.new')}
      detail={t('settings.modelConnections.formDetail')}
      back={
        <IconButton
          label={t('settings.modelConnections.back')}
          icon={<ArrowLeft className="mv-directional-icon" size={15} strokeWidth={1.75} />}
          onClick={onClose}
        />
      }
    >
      <form ref={form} className="model-connection-form" noValidate onSubmit={(event) => void save(event)}>
        <div className="mv-field model-connection-form-wide">
          <span className="mv-field__label" aria-hidden>
            {t('settings.modelConnections.server')}
          </span>
          <SegmentedControl
            label={t('settings.modelConnections.server')}
            value={entries.driver}
            options={MODEL_CONNECTION_PRESETS.map(({ driver, name }) => ({ value: driver, label: name }))}
            onChange={chooseDriver}
          />
        </div>
        <Field label={t('settings.modelConnections.name')} error={errorOf('name')}>
          <Input ref={selectText} {...text('name')} />
        </Field>
        <Field
          label={t('settings.modelConnections.apiKey')}
          hint={t('settings.modelConnections.keyHint')}
          error={errorOf('apiKey')}
        >
          <Input
            type="password"
            autoComplete="off"
            placeholder={entries.keepsKey ? t('settings.modelConnections.keyConfigured') : undefined}
            value={entries.apiKey}
            onChange={({ target }) => change({ apiKey: target.value })}
            trailing={
              entries.keepsKey && (
                <IconButton
                  label={t('settings.modelConnections.forgetKey')}
                  icon={<X size={14} strokeWidth={1.75} />}
                  onClick={() => change({ keepsKey: false })}
                />
              )
            }
          />
        </Field>
        <Field
          className="model-connection-form-wide"
          label={t('settings.modelConnections.address')}
          error={errorOf('baseUrl')}
        >
          <Input dir="ltr" inputMode="url" placeholder="https://" {...text('baseUrl')} />
        </Field>
        <Field className="model-connection-form-wide" label={t('settings.modelConnections.sourceKind')}>
          <Select
            value={entries.sourceKind || usualSourceKind(entries.driver, entries.baseUrl)}
            onChange={({ target }) => change({ sourceKind: target.value })}
          >
            {MODEL_SOURCE_KINDS.map((kind) => (
              <option key={kind} value={kind}>
                {t(`settings.modelConnections.source.${kind}`)}
              </option>
            ))}
          </Select>
        </Field>
        <Field label={t('settings.modelConnections.manualModel')}>
          <Input dir="ltr" {...text('manualModelId')} />
        </Field>
        <Field
          label={t('settings.modelConnections.context')}
          hint={t('settings.modelConnections.contextHint')}
          error={errorOf('context')}
        >
          <Input inputMode="numeric" {...text('context')} />
        </Field>
        {models.length > 0 && (
          <Field className="model-connection-form-wide" label={t('settings.modelConnections.defaultModel')}>
            <Select
              value={entries.defaultModelId}
              onChange={({ target }) => change({ defaultModelId: target.value })}
            >
              <option value="">{t('settings.modelConnections.noDefaultModel')}</option>
              {models.map(({ id, name }) => (
                <option key={id} value={id}>
                  {name}
                </option>
              ))}
            </Select>
          </Field>
        )}
        {entries.driver === 'unsloth' && (
          <div className="model-connection-form-wide">
            <SettingsSwitchRow
              label={t('settings.modelConnections.toolsOff')}
              detail={t('settings.modelConnections.toolsOffDetail')}
              checked={entries.serverToolsDisabled}
              onChange={(serverToolsDisabled) => change({ serverToolsDisabled })}
            />
          </div>
        )}
        <div className="model-connection-form-wide model-connection-form-actions">
          {failure !== null && !FIELD_OF[failure] && <p role="alert">{t(failureText(failure))}</p>}
          {endsConversations && <p>{t('settings.modelConnections.endsConversations')}</p>}
          <Button onClick={onClose}>{t('common.action.cancel')}</Button>
          <Button tone="primary" type="submit" disabled={isSaving}>
            {t(isSaving ? 'settings.modelConnections.working' : 'settings.modelConnections.save')}
          </Button>
        </div>
      </form>
    </SettingsPage>
  );
}

/** Leads back to the list. The dialog around it would close, and forget what was typed. */
function useEscape(onEscape: () => void): void {
  // An effect event sees the onEscape of the latest render, although the listener is registered
  // only once.
  const leave = useEffectEvent((event: KeyboardEvent) => {
    // Escape during composition belongs to the input method, and in an open list to that list. One
    // that was already handled is left alone too.
    if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented || isInOpenList(event.target))
      return;
    event.preventDefault();
    // The listener sits on the window in the capture phase, so the key is stopped before it gets
    // down to the dialog.
    event.stopPropagation();
    onEscape();
  });
  useEffect(() => {
    const options = { capture: true };
    window.addEventListener('keydown', leave, options);
    // The capture option has to match that of the registration, or the listener would not be
    // removed.
    return () => window.removeEventListener('keydown', leave, options);
  }, []);
}

/**
 * Defined outside the component so that the ref stays the same function. A new one in each render
 * would be called each time and select the name again while the user types. React passes null when
 * the input goes away.
 */
function selectText(input: HTMLInputElement | null): void {
  input?.select();
}

/**
 * Relies on a preset for every driver; without one the result would be undefined despite its type.
 */
function presetOf(driver: ModelConnectionDriver): ModelConnectionCandidate {
  return MODEL_CONNECTION_PRESETS.find((preset) => preset.driver === driver)!;
}

function readEntries(start: ModelConnection | ModelConnectionCandidate): Entries {
  const { driver, name, baseUrl } = start;
  // The key field starts empty even if a key is stored; keepsKey stands for that one.
  const known = { driver, name, baseUrl, apiKey: '' };
  if (!('id' in start)) {
    const unknown = { keepsKey: false, manualModelId: '', defaultModelId: '', serverToolsDisabled: false };
    // Only a new connection gets the usual context filled in. A stored one without a context shows
    // an empty field, so editing it does not set a number unasked.
    return { ...known, ...unknown, sourceKind: '', context: USUAL_CONTEXT };
  }
  // A source kind equal to the derived one is read as empty, so that it goes on following the
  // address. One that differs was set explicitly and is kept.
  return {
    ...known,
    keepsKey: start.hasKey,
    manualModelId: start.manualModelId ?? '',
    context: String(start.manualContextWindow ?? ''),
    defaultModelId: start.defaultModelId ?? '',
    sourceKind: start.sourceKind === usualSourceKind(driver, baseUrl) ? '' : start.sourceKind,
    serverToolsDisabled: start.serverToolsDisabled,
  };
}

/** Or why it cannot be saved. */
function readRequest(
  connection: ModelConnection | null,
  { apiKey, keepsKey, context, ...entries }: Entries,
): SaveModelConnectionRequest | ModelConnectionErrorCode {
  // A key of nothing but spaces counts as none.
  const key = apiKey.trim();
  try {
    // A kept key gives auth 'bearer' without an apiKey, a typed one gives both, and neither gives
    // 'none'. For the context, '32768' becomes 32768, an empty field null, and '32k' NaN, which is
    // left for parseSaveRequest to judge. An existing connection also sends its id and the
    // generation that the form was given.
    return parseSaveRequest({
      ...entries,
      baseUrl: entries.baseUrl.trim(),
      auth: key !== '' || keepsKey ? 'bearer' : 'none',
      ...(key !== '' && { apiKey: key }),
      manualContextWindow: context.trim() === '' ? null : Number(context),
      ...(connection && { id: connection.id, expectedGeneration: connection.configGeneration }),
    });
  } catch (error) {
    // This runs while rendering, so half-typed entries must end in a code and not in an exception.
    return knownErrorCode(error);
  }
}
