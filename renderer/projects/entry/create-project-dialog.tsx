/*
 * Shows the form that creates a project from a template, and closes it once the project has been
 * opened. The first submit builds a request and keeps it, and a later one sends the same request
 * again. A changed name or a newly picked folder discards it, so the next submit is a new
 * operation. When the project was created but not opened, the form stays with the result and
 * offers to retry the opening.
 */
import { FolderPlus } from 'lucide-react';
import { useState, type FormEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  PROJECT_NAME_MAX_LENGTH,
  type CreateProjectRequest,
  type CreateProjectResult,
} from '#shared/projects/project-entry-records.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { Field, Input } from '#ui/kit/controls/field.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import {
  assignRefusal,
  LocationField,
  useProjectLocation,
  type ProjectLocationSource,
  type ProjectRefusal,
} from './location-field.tsx';

interface CreateProjectDialogProps {
  readonly locations: ProjectLocationSource;
  readonly onClose: () => void;
  readonly onSubmit: (request: CreateProjectRequest) => Promise<CreateProjectResult>;
}

const GETTING_STARTED = {
  kind: 'template',
  ref: { sourceId: 'builtin', id: 'marrovek.project.getting-started', version: 1 },
} as const;

export function CreateProjectDialog({ locations, onClose, onSubmit }: CreateProjectDialogProps): ReactNode {
  const { t, locale } = useLocalization();
  // Adds the first four characters of a random UUID in capitals, so one that starts with `3f9a`
  // gives `3F9A`. The initializer runs once, which keeps the name the same between renders.
  const [name, setName] = useState(
    // The plain name may be taken by the project before.
    () => `${t('onboarding.entry.create.defaultName')} ${crypto.randomUUID().slice(0, 4).toUpperCase()}`,
  );
  const [refusal, setRefusal] = useState<ProjectRefusal | null>(null);
  const [submitting, setSubmitting] = useState(false);
  /** Kept for a retry: its `operationId` makes sure that nothing is created twice. */
  const [prepared, setPrepared] = useState<CreateProjectRequest | null>(null);
  /** It exists, but it could not be opened. */
  const [created, setCreated] = useState<CreateProjectResult | null>(null);
  // The kept request holds the grant of the former folder, so picking another one has to discard
  // it. Errors of the picker go into the same `refusal` as those of a submit.
  const place = useProjectLocation(locations, setRefusal, () => setPrepared(null));
  // Covers the open folder picker too, so that nothing is submitted or cancelled while a choice is
  // pending.
  const busy = submitting || place.browsing;
  const canSubmit = !busy && name.trim() !== '' && place.location !== null;

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    // The check of the location also narrows it from null, which `grantId` below needs.
    if (!canSubmit || !place.location) return;
    // A kept request is sent as it is, without reading the form again. If the first try fails and
    // nothing is edited, the second carries the same `operationId`, name and grant.
    const request = prepared ?? {
      name: name.trim(),
      operationId: crypto.randomUUID(),
      source: GETTING_STARTED,
      locationGrantId: place.location.grantId,
      locale,
    };
    setPrepared(request);
    setRefusal(null);
    setSubmitting(true);
    try {
      const result = await onSubmit(request);
      // Returns while `submitting` is still true, so the form stays locked until the parent takes
      // the dialog away.
      if (result.opening.status === 'opened') {
        onClose();
        return;
      }
      // From here on the name and folder are locked, because the project exists. As neither can be
      // edited, the kept request stays in place for the retry.
      setCreated(result);
      setRefusal({ about: 'opening', reason: result.opening.message });
    } catch (reason) {
      // Once the project exists, a failed retry is reported as a problem with opening it. Before
      // that, `assignRefusal` sorts the error.
      setRefusal(created ? { about: 'opening', reason } : assignRefusal(reason));
    }
    setSubmitting(false);
  }

  // A running submit comes first, so a retry also reads `submitting` until it ends.
  const submitLabel = submitting ? 'submitting' : created ? 'retryOpen' : 'submit';
  return (
    <DesktopDialog onClose={busy ? undefined : onClose}>
      <DesktopDialogSurface ariaLabel={t('onboarding.entry.create.title')}>
        <form onSubmit={(event) => void submit(event)}>
          <DesktopDialogHeader
            title={t('onboarding.entry.create.title')}
            leadingIcon={<FolderPlus size={15} strokeWidth={1.75} />}
            onClose={onClose}
            closeDisabled={busy}
          />
          <div className="desktop-dialog-body desktop-dialog-fields">
            <Field
              label={t('onboarding.entry.create.nameLabel')}
              error={refusal?.about === 'project' && explainFailure(refusal.reason, t)}
            >
              <Input
                value={name}
                maxLength={PROJECT_NAME_MAX_LENGTH}
                autoCapitalize="off"
                autoComplete="off"
                autoCorrect="off"
                spellCheck={false}
                disabled={busy || created !== null}
                data-desktop-dialog-initial-focus="true"
                onFocus={({ target }) => target.select()}
                onChange={({ target }) => {
                  setName(target.value);
                  // Without this, a retry would send the kept request with the old name and ignore
                  // the edit.
                  setPrepared(null);
                  setRefusal(null);
                }}
              />
            </Field>
            <LocationField
              {...place}
              label={t('onboarding.entry.create.locationLabel')}
              placeholder={t('onboarding.entry.create.locationPlaceholder')}
              disabled={busy || created !== null}
              refusal={refusal}
            />
            {created && (
              <output>
                {t('onboarding.entry.create.createdNote', { path: bidiIsolate(created.initialization.path) })}
              </output>
            )}
            {refusal?.about === 'opening' && (
              <p className="desktop-dialog-error" role="alert">
                {explainFailure(refusal.reason, t)}
              </p>
            )}
          </div>
          <footer className="desktop-dialog-footer">
            <Button disabled={busy} onClick={onClose}>
              {t('common.action.cancel')}
            </Button>
            <Button type="submit" tone="primary" disabled={!canSubmit}>
              {t(`onboarding.entry.create.${submitLabel}`)}
            </Button>
          </footer>
        </form>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
