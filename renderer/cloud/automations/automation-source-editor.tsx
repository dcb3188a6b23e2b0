/*
 * Edits what an automation copies: the source itself and the provider's own settings below it. The
 * source appears in one of three ways, as a card of what is chosen, as fields to type its details,
 * or as a picker, depending on the form's listing and mode. A web page has none of these, because
 * its address is one of the settings. All values live in the form object that is passed in, and
 * the components here only turn input into calls of its edit functions.
 */
import { useRef, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { Field, Input, Select } from '#ui/kit/controls/field.tsx';
import { isWebPage, listAutomationFields, type AutomationSourceSelection } from './automation-config.ts';
import { AutomationProviderIcon } from './automation-provider-icon.tsx';
import type { AutomationField, AutomationProvider } from './automation-questions.ts';
import { AutomationSourcePicker } from './automation-source-picker.tsx';
import type { AutomationForm } from './use-automation-form.ts';

interface AutomationSourceEditorProps {
  readonly provider: AutomationProvider;
  readonly form: AutomationForm;
}

/** What is copied, and how. */
export function AutomationSourceEditor({ provider, form }: AutomationSourceEditorProps): ReactNode {
  const { t } = useLocalization();
  const { listing, fields, edit, faults, isTried, sourceMode: mode } = form;
  const { source } = fields;
  const frame = useRef<HTMLDivElement>(null);
  /** What was pressed goes, and the first control of what comes takes the focus. */
  const setMode = (next: typeof mode): void => {
    // The new controls must be rendered before the next line looks for them. Without the flush it
    // would find the old ones, and the focus would be lost when they go.
    flushSync(() => form.setSourceMode(next));
    frame.current?.querySelector<HTMLElement>('input, button')?.focus();
  };
  // Typing is the fallback whenever there is no list to browse, whatever the mode says. With
  // listing null the fields appear without a note, since the note is only for "empty" and
  // "unavailable".
  const isManual = listing !== 'available' || mode === 'manual';
  // The card needs a source as well as the mode. In mode "chosen" without a source, an available
  // listing leads to the picker and any other to the typed fields.
  const isChosen = source !== null && mode === 'chosen' && listing !== null;
  // A missing source is no fault to show until the user has tried to submit.
  const faultOfSource = isTried && faults.source;
  return (
    <div ref={frame} className="automation-fields">
      {isWebPage(provider.provider) ? null : isChosen ? (
        <div className="automation-chosen">
          <AutomationProviderIcon provider={provider.provider} iconUrl={provider.icon_url} />
          <div>
            <strong dir="auto">{source.resourceName || source.resourceId}</strong>
            <small dir="auto">
              {source.resourceType === 'manual' ? provider.display_name : source.resourceType}
            </small>
          </div>
          <Button isCompact onClick={() => setMode('browse')}>
            {t('automation.source.change')}
          </Button>
        </div>
      ) : isManual ? (
        <>
          {(listing === 'empty' || listing === 'unavailable') && (
            <p className="automation-note">{t(`automation.resource.fallback.${listing}`)}</p>
          )}
          <AutomationSourceField
            source={source}
            isMissing={faultOfSource}
            onChange={(next) => {
              // Typing has to fix the mode. In mode "chosen" the first letter would make the
              // source non-null, and with a known listing the card would replace the fields in the
              // middle of a word.
              form.setSourceMode('manual');
              edit({ source: next });
            }}
          />
          {listing === 'available' && (
            <Button tone="quiet" isCompact onClick={() => setMode('browse')}>
              {t('automation.resource.browseConnected')}
            </Button>
          )}
        </>
      ) : (
        <AutomationSourcePicker
          provider={provider}
          selected={source}
          error={faultOfSource ? t('automation.source.needed') : null}
          onChange={(next) => {
            // The source goes first because setMode renders at once and then seeks a control to
            // focus. The card it should land on exists only once there is a source.
            edit({ source: next });
            setMode('chosen');
          }}
          onManual={() => setMode('manual')}
          {...(source && { onCancel: () => setMode('chosen') })}
        />
      )}
      {listAutomationFields(provider).map((field) => (
        <AutomationConfigField
          key={field.key}
          field={field}
          value={form.values[field.key] ?? ''}
          fault={faults.values[field.key] ?? null}
          isTried={isTried}
          onChange={(value) => form.editValue(field.key, value)}
        />
      ))}
    </div>
  );
}

interface AutomationSourceFieldProps {
  /**
   * Null while all three texts are empty.
   */
  readonly source: AutomationSourceSelection | null;
  /** What names it. */
  readonly isMissing: boolean;
  readonly onChange: (source: AutomationSourceSelection | null) => void;
}

/**
 * Stands in for a missing source so that the inputs always have texts to show. Its type "manual"
 * makes the card show the provider's display name instead of a type.
 */
const NOTHING: AutomationSourceSelection = {
  resourceId: '',
  resourceName: '',
  resourceUrl: '',
  resourceType: 'manual',
  metadata: {},
};

/** For those who know the id of what they want. */
function AutomationSourceField({ source, isMissing, onChange }: AutomationSourceFieldProps): ReactNode {
  const { t } = useLocalization();
  const known = source ?? NOTHING;
  // Builds the shared input attributes for one of the three texts. Each change passes on a whole
  // new source, never a changed copy of just one property.
  const attributesOf = (name: 'resourceId' | 'resourceName' | 'resourceUrl') => ({
    value: known[name],
    dir: 'auto' as const,
    onChange({ target }: { readonly target: { readonly value: string } }) {
      // What else is known of the former one doesn't describe another one.
      const next = { ...known, ...(name === 'resourceId' && { metadata: {} }), [name]: target.value };
      // Clearing the last text turns the source back into null, which is how the form tells that
      // nothing is chosen. A single space still counts as text.
      const isEmpty = next.resourceId + next.resourceName + next.resourceUrl === '';
      onChange(isEmpty ? null : next);
    },
  });
  return (
    <div className="automation-fields" role="group" aria-label={t('automation.source.manualDetails')}>
      <Field label={t('automation.source.resourceId')} error={isMissing && t('automation.fault.needed')}>
        <Input {...attributesOf('resourceId')} />
      </Field>
      <Field label={t('automation.source.resourceName')}>
        <Input {...attributesOf('resourceName')} />
      </Field>
      <Field label={t('automation.source.resourceUrl')}>
        <Input {...attributesOf('resourceUrl')} inputMode="url" placeholder="https://…" />
      </Field>
    </div>
  );
}

/** Of types and keys of fields. Whoever looks over one's shoulder must not read these. */
const SECRET = /(?:^|[_-])(?:password|secret|token|api[_-]?key)$/i;

interface AutomationConfigFieldProps {
  readonly field: AutomationField;
  readonly value: string;
  /**
   * Worked out by the form, not here; this component only decides when to show it.
   */
  readonly fault: 'needed' | 'number' | 'address' | null;
  readonly isTried: boolean;
  readonly onChange: (value: string) => void;
}

/** One setting of a provider. */
function AutomationConfigField(props: AutomationConfigFieldProps): ReactNode {
  const { field, value, fault, isTried, onChange } = props;
  const { t } = useLocalization();
  const { key, label, required, type, options, placeholder, hint } = field;
  const name = label || t('automation.source.resourceUrl');
  // A browser's own field for numbers would drop what isn't one, and say nothing.
  const error = fault !== null && (isTried || fault === 'number') && t(`automation.fault.${fault}`);
  // A saved value that the provider no longer offers gets an option of its own, so that opening
  // the form neither hides nor changes it. Options with an empty value are dropped because the
  // dash already stands for that. For typed settings, the end of the type or key decides on
  // masking: "access_token" becomes a password input, "token_count" stays plain text.
  return (
    <Field
      label={required ? name : t('automation.source.optional', { name: bidiIsolate(name) })}
      error={error}
      hint={hint}
    >
      {type === 'select' && options.length > 0 ? (
        <Select value={value} onChange={(event) => onChange(event.target.value)}>
          <option value="">—</option>
          {value !== '' && !options.some((option) => option.value === value) && (
            <option value={value}>{value}</option>
          )}
          {options
            .filter((option) => option.value !== '')
            .map((option) => (
              <option key={option.value} value={option.value}>
                {option.label}
              </option>
            ))}
        </Select>
      ) : (
        <Input
          type={SECRET.test(type) || SECRET.test(key) ? 'password' : 'text'}
          autoComplete="off"
          value={value}
          dir="auto"
          inputMode={type === 'number' ? 'decimal' : type === 'url' ? 'url' : 'text'}
          placeholder={placeholder}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
}
