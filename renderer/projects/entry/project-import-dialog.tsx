/*
 * Holds the import dialog, which starts with a list of sources and then shows one of two bodies
 * for the chosen one. A repository provider leads to the clone form, which does the work and
 * reports when it is busy; an application leads to written steps that end in opening a folder. The
 * chosen source and the busy flag live in the dialog, because its title, back button and close
 * button depend on them.
 */
import { ArrowLeft } from 'lucide-react';
import { useId, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { REPOSITORY_PROVIDERS } from '#shared/projects/project-repository-address.ts';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import { usePreference } from '../../preferences/preference.ts';
import { experimentalSettings } from '../../preferences/preferences.ts';
import type { ProjectEntryActions } from './connect-project-entry.ts';
import {
  getAppImportSteps,
  getVisibleImportSources,
  isRepositoryProvider,
  type AppImportId,
  type ImportSourceId,
} from './import-sources.ts';
import { ImportSourceMark } from './import-source-mark.tsx';
import './project-entry.css';
import { RepositoryCloneForm } from './repository-clone-form.tsx';

interface ProjectImportDialogProps {
  readonly actions: ProjectEntryActions;
  readonly onClose: () => void;
  readonly onOpenFolder: () => void;
}

/** Asks where the project is now, and then clones it or tells how to bring it here. */
export function ProjectImportDialog({ actions, onClose, onOpenFolder }: ProjectImportDialogProps): ReactNode {
  const { t } = useLocalization();
  // Read through the preference hook, so the list follows the experimental settings.
  const visibleSources = getVisibleImportSources(usePreference(experimentalSettings));
  // Null stands for the source list; the back button returns to it by setting null again.
  const [source, setSource] = useState<ImportSourceId | null>(null);
  // Set by the clone form through onBusyChange. The state setter is passed directly because its
  // stable identity keeps the form's reporting effect from running on every render.
  const [busy, setBusy] = useState(false);
  const introId = useId();
  // The checks run from null to provider to application, and each one narrows the type for the
  // next. The last branch builds its message id from the source, so every application id needs a
  // title message of that form.
  const title =
    source === null
      ? t('onboarding.entry.import.title')
      : isRepositoryProvider(source)
        ? t('onboarding.entry.import.repository.title', { provider: REPOSITORY_PROVIDERS[source].label })
        : t(`onboarding.entry.import.${source}.title`);

  // While the form is busy, the dialog has no close handler and the header's back and close
  // buttons are disabled, so the form is not unmounted from here in the middle of a clone. The
  // intro id is referenced only in the list view, since its paragraph is not rendered otherwise.
  // The form is keyed by source, so typed text and refusals never carry over from one provider to
  // another.
  return (
    <DesktopDialog onClose={busy ? undefined : onClose}>
      <DesktopDialogSurface
        ariaLabel={title}
        aria-describedby={source === null ? introId : undefined}
        data-import-source={source ?? 'sources'}
      >
        <DesktopDialogHeader
          title={title}
          leadingIcon={
            source !== null && (
              <IconButton
                className="project-import-back"
                label={t('onboarding.entry.import.back')}
                icon={<ArrowLeft size={15} strokeWidth={1.75} aria-hidden />}
                disabled={busy}
                onClick={() => setSource(null)}
              />
            )
          }
          onClose={onClose}
          closeDisabled={busy}
        />
        {source === null ? (
          <div className="desktop-dialog-body">
            <p id={introId}>{t('onboarding.entry.import.intro')}</p>
            <div className="project-import-sources">
              {visibleSources.map((id, index) => (
                <Button
                  key={id}
                  data-import-source={id}
                  data-import-mode={isRepositoryProvider(id) ? 'clone' : 'guide'}
                  data-desktop-dialog-initial-focus={index === 0 ? 'true' : undefined}
                  leadingIcon={<ImportSourceMark source={id} />}
                  onClick={() => setSource(id)}
                >
                  {isRepositoryProvider(id)
                    ? REPOSITORY_PROVIDERS[id].label
                    : t(`onboarding.entry.import.source.${id}.title`)}
                </Button>
              ))}
            </div>
          </div>
        ) : isRepositoryProvider(source) ? (
          <RepositoryCloneForm
            key={source}
            provider={source}
            locations={actions}
            onImportRepository={actions.onImportRepository}
            onBusyChange={setBusy}
            onClose={onClose}
          />
        ) : (
          <AppImportGuide id={source} onOpenFolder={onOpenFolder} />
        )}
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}

/**
 * Imports nothing itself: it lists what the user does in the other application, and its button
 * then hands over to onOpenFolder. ProjectEntryFlow supplies a callback that closes this dialog
 * first.
 */
function AppImportGuide({
  id,
  onOpenFolder,
}: {
  readonly id: AppImportId;
  readonly onOpenFolder: () => void;
}): ReactNode {
  const { t } = useLocalization();
  return (
    <>
      <div className="desktop-dialog-body">
        <ol className="project-import-steps">
          {getAppImportSteps(id).map((step) => (
            <li key={step}>{t(step)}</li>
          ))}
        </ol>
        <p>{t(`onboarding.entry.import.${id}.outcome`)}</p>
      </div>
      <footer className="desktop-dialog-footer">
        <Button tone="primary" data-desktop-dialog-initial-focus="true" onClick={onOpenFolder}>
          {t(`onboarding.entry.import.${id}.action`)}
        </Button>
      </footer>
    </>
  );
}
