/*
 * Collects a repository address and a target folder for one provider and asks the caller to clone.
 * The address is checked on every render, and the result controls both the field's error and the
 * submit button. The location hook and the submit handler write to one shared refusal, whose
 * subject decides whether the message appears under the address or under the folder. Cloning and
 * folder browsing together form the busy state, which is reported to the surrounding dialog.
 */
import { useEffect, useState, type FormEvent, type ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  parseRepositoryAddress,
  REPOSITORY_PROVIDERS,
  type RepositoryProvider,
} from '#shared/projects/project-repository-address.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { Field, Input } from '#ui/kit/controls/field.tsx';
import type { ProjectEntryActions } from './connect-project-entry.ts';
import { ImportSourceMark } from './import-source-mark.tsx';
import {
  assignRefusal,
  LocationField,
  useProjectLocation,
  type ProjectLocationSource,
  type ProjectRefusal,
} from './location-field.tsx';

interface RepositoryCloneFormProps {
  readonly provider: RepositoryProvider;
  readonly locations: ProjectLocationSource;
  readonly onImportRepository: ProjectEntryActions['onImportRepository'];
  /**
   * Should keep its identity between renders, because the reporting effect depends on it.
   */
  readonly onBusyChange: (busy: boolean) => void;
  readonly onClose: () => void;
}

export function RepositoryCloneForm(props: RepositoryCloneFormProps): ReactNode {
  const { provider, onImportRepository, onBusyChange, onClose } = props;
  const { t } = useLocalization();
  const { label, host } = REPOSITORY_PROVIDERS[provider];
  const [url, setUrl] = useState('');
  const [refusal, setRefusal] = useState<ProjectRefusal | null>(null);
  const [cloning, setCloning] = useState(false);
  // Browsing for a folder clears the shared refusal first, so an old clone error disappears as
  // well.
  const place = useProjectLocation(props.locations, setRefusal);
  // An open folder chooser also counts as busy, so a clone cannot start while its target is still
  // being chosen.
  const busy = cloning || place.browsing;
  useEffect(() => onBusyChange(busy), [busy, onBusyChange]);
  const repositoryUrl = url.trim();
  const address = parseRepositoryAddress(repositoryUrl);
  // A valid address of another provider is not enough: a GitLab address in the GitHub form counts
  // as unsupported.
  const isSupported = typeof address === 'object' && address.provider === provider;

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Repeats the condition of the submit button, so the handler holds to it however the submit
    // event arises.
    if (busy || !isSupported) return;
    setRefusal(null);
    setCloning(true);
    try {
      // Null when no folder is known, for instance because the default location has not arrived or
      // its request failed and the user has chosen none.
      const locationGrantId = place.location?.grantId ?? null;
      // A falsy result is not an error: the form stays open with its input and shows no refusal.
      if (await onImportRepository({ provider, repositoryUrl, locationGrantId })) {
        onClose();
        return;
      }
    } catch (reason) {
      // A description that starts like "EACCES: " goes to the folder field, anything else to the
      // address field.
      setRefusal(assignRefusal(reason));
    }
    // Reached after a falsy result or a failure, and makes the form usable again; success has
    // already returned.
    setCloning(false);
  }

  return (
    <form onSubmit={(event) => void submit(event)}>
      <div className="desktop-dialog-body desktop-dialog-fields">
        <Field
          label={
            <>
              <ImportSourceMark source={provider} /> {t('onboarding.entry.clone.urlLabel')}
            </>
          }
          hint={t('onboarding.entry.chooseLocationHint', { provider: label })}
          error={
            repositoryUrl !== '' && !isSupported
              ? t('onboarding.entry.clone.unsupportedUrl', { provider: label })
              : refusal?.about === 'project' && explainFailure(refusal.reason, t)
          }
        >
          <Input
            inputMode="url"
            dir="ltr"
            value={url}
            placeholder={`https://${host}/owner/repository.git`}
            autoCapitalize="off"
            autoComplete="off"
            autoCorrect="off"
            spellCheck={false}
            disabled={busy}
            data-desktop-dialog-initial-focus="true"
            onChange={({ target }) => {
              setUrl(target.value);
              // A refusal concerns the address that was submitted, so it goes as soon as the text
              // changes.
              setRefusal(null);
            }}
          />
        </Field>
        <LocationField
          {...place}
          label={t('onboarding.entry.import.saveTo')}
          placeholder={t('onboarding.entry.import.saveToPicker')}
          disabled={busy}
          refusal={refusal}
        />
      </div>
      <footer className="desktop-dialog-footer">
        <Button disabled={busy} onClick={onClose}>
          {t('common.action.cancel')}
        </Button>
        <Button type="submit" tone="primary" disabled={busy || !isSupported}>
          {t(cloning ? 'onboarding.entry.clone.submitting' : 'onboarding.entry.clone.submit')}
        </Button>
      </footer>
    </form>
  );
}
