/*
 * Leads from the search for projects to a saved setup, one screen at a time. The search runs once
 * per app and controller and fills in both the projects and the HTML files, whichever screen is
 * open. Every choice ends in save, which hands the setup to the controller and passes the new text
 * of the file to the caller. The same view serves the first setup and later changes, told apart by
 * whether onCancel is given.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import { parseAppPreviewManifest, type AppPreviewLaunch } from '#shared/previews/app-preview-manifest.ts';
import type {
  AppPreviewController,
  AppPreviewDetectionResult,
  AppPreviewProjectCandidate,
  AppPreviewSetup,
} from '../../../core/app-preview.ts';
import { Button } from '../../../kit/controls/button.tsx';
import { InlineLoading } from '../../../kit/controls/loading-indicator.tsx';
import './app-setup.css';
import { MethodChoice, ProjectCard, ProjectChoice, SetupHero, type SetupMethod } from './setup-choices.tsx';
import { SETUP_FORMS } from './setup-forms.tsx';
import { toSetupError } from './setup-error.ts';

interface AppPreviewSetupViewProps {
  readonly appName: string;
  readonly appPath: string;
  /** The file of the app, as the user sees it. */
  readonly content: string;
  /**
   * With null the search finds nothing and saving does nothing.
   */
  readonly controller: AppPreviewController | null;
  readonly onConfigured: (content: string) => void;
  /** For an app that has been set up already. */
  readonly onCancel?: () => void;
}

type SetupScreen = 'detecting' | 'detected' | 'projects' | 'methods' | SetupMethod;

const NOTHING_FOUND: AppPreviewDetectionResult = { projects: [], htmlFiles: [] };

/** Asks what an app should show, and writes it into its file. */
export function AppPreviewSetupView(props: AppPreviewSetupViewProps): ReactNode {
  const { appName, appPath, content, controller, onConfigured, onCancel } = props;
  const { t } = useLocalization();
  const isFirst = onCancel === undefined;
  // Read once when the view opens, so a later change of the content does not exchange what the
  // forms started from.
  const [launch] = useState(() => (isFirst ? null : readLaunch(content, appPath)));
  const [screen, setScreen] = useState<SetupScreen>(() =>
    isFirst ? 'detecting' : getSettingsScreen(launch),
  );
  // Null until the search is over, and also after one that failed or that the controller doesn't
  // offer. An empty result means that it ran and found nothing.
  const [found, setFound] = useState<AppPreviewDetectionResult | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<PageMessageId | null>(null);
  const { projects, htmlFiles } = found ?? NOTHING_FOUND;
  // Where the way back from the methods leads. It must count the projects as the effect below
  // does, or going back would open another screen than the search did.
  const firstScreen = projects.length === 1 ? 'detected' : projects.length > 1 ? 'projects' : 'methods';

  useEffect(() => {
    let isLeft = false;
    // Being async, it turns a direct throw of detect into a rejection as well, so the catch below
    // covers both.
    const detect = async () => controller?.detect?.(appPath) ?? null;
    void detect()
      .catch(() => null) // the user chooses without it
      .then((result) => {
        // The view was closed or given another app meanwhile, so this result belongs to nobody.
        if (isLeft) return;
        setFound(result);
        const count = result?.projects.length ?? 0;
        const next = count === 1 ? 'detected' : count > 1 ? 'projects' : 'methods';
        // Only the waiting screen gives way to the result. Settings open on a form or on the
        // methods, and a late result must not take the user away from there.
        setScreen((current) => (current === 'detecting' ? next : current));
      });
    return () => void (isLeft = true);
  }, [appPath, controller]);

  function go(next: SetupScreen): void {
    setError(null);
    setScreen(next);
  }

  async function save(read: () => AppPreviewSetup): Promise<void> {
    if (!controller?.configure || isBusy) return;
    setBusy(true);
    setError(null);
    try {
      // The form is read inside the try, so a command that can't be parsed ends as a message like
      // any failure of the controller. The expected content is the text this view was given, not
      // one read again here.
      const request = { path: appPath, name: appName, setup: read(), expectedContent: content };
      // After success the view stays busy, since the caller replaces it. Only a failure gives the
      // buttons back.
      onConfigured((await controller.configure(request)).content);
    } catch (failure) {
      setError(toSetupError(failure));
      setBusy(false);
    }
  }
  // Takes folder and command as they were found and sends no address, unlike the form for a
  // server.
  const startProject = ({ cwd, command }: AppPreviewProjectCandidate) =>
    void save(() => ({ kind: 'local-server', cwd, command }));

  const Form = screen === 'html' || screen === 'url' || screen === 'advanced' ? SETUP_FORMS[screen] : null;
  const [project] = projects;
  // Choosing a project without any found leads to the form for a command instead of an empty list.
  // The situation tells a search without result (found is null) from one with zero projects, but
  // only in a first setup. Settings have their own title either way.
  return (
    <div className="app-setup" data-screen={screen} data-mv-scrollbar="content">
      {screen === 'detecting' && (
        <SetupHero title={t('editor.app.setup.title')} detail={t('editor.app.setup.detail')}>
          <InlineLoading label={t('editor.app.setup.detecting')} />
        </SetupHero>
      )}
      {screen === 'detected' && project && (
        <SetupHero title={t('editor.app.setup.detectedTitle')} detail={t('editor.app.setup.detectedDetail')}>
          <ProjectCard project={project} isRecommended />
          <Button tone="primary" disabled={isBusy} onClick={() => startProject(project)}>
            {t(isBusy ? 'editor.app.setup.starting' : 'editor.app.setup.startProject')}
          </Button>
          <Button tone="quiet" disabled={isBusy} onClick={() => go('methods')}>
            {t('editor.app.setup.anotherMethod')}
          </Button>
        </SetupHero>
      )}
      {screen === 'projects' && (
        <ProjectChoice
          projects={projects}
          isBusy={isBusy}
          onStart={startProject}
          onOther={() => go('methods')}
        />
      )}
      {screen === 'methods' && (
        <MethodChoice
          situation={!isFirst ? 'settings' : !found ? 'unavailable' : project ? 'choice' : 'nothing found'}
          onChoose={(method) => go(method === 'project' ? (project ? 'projects' : 'advanced') : method)}
          {...(isFirst ? project && { onBack: () => go(firstScreen) } : { onCancel })}
        />
      )}
      {Form && (
        <Form
          key={screen}
          launch={launch}
          htmlFiles={htmlFiles}
          isBusy={isBusy}
          onBack={() => go('methods')}
          onSave={(read) => void save(read)}
        />
      )}
      {error !== null && (
        <p className="app-setup__error" role="alert">
          {t(error)}
        </p>
      )}
    </div>
  );
}

/** Null for an app that has not been set up, or can't be read. */
function readLaunch(content: string, appPath: string): AppPreviewLaunch | null {
  try {
    return parseAppPreviewManifest(content, { appPath }).launch;
  } catch {
    return null;
  }
}

/**
 * Opens the form that fits the present launch, for example 'url' for an 'existing-url'. Without a
 * readable launch the user starts from the methods.
 */
function getSettingsScreen(launch: AppPreviewLaunch | null): SetupScreen {
  if (!launch) return 'methods';
  return ({ 'local-server': 'advanced', 'static-file': 'html', 'existing-url': 'url' } as const)[launch.kind];
}
