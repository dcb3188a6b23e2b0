/*
 * Turns the text of an app file into one of three views: the running app when its manifest has a
 * launch, the setup when the manifest parses without one, and a problem notice with a way to the
 * source when it does not parse. AppFile holds the text, the mode and the number of setups in one
 * state. New content from outside replaces that text, while a finished setup puts its own text
 * there first and so may be ahead of the content.
 */
import { useMemo, useState, type ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { describeError } from '#shared/describe-error.ts';
import {
  nameOfAppFile,
  parseAppPreviewManifest,
  type AppPreviewManifest,
} from '#shared/previews/app-preview-manifest.ts';
import { Button } from '../../kit/controls/button.tsx';
import { EmptyState } from '../../kit/controls/empty-state.tsx';
import { DocumentSurfacePending } from '../surface/document-surface-pending.tsx';
import { PlainTextEditor } from '../text/plain-text-editor.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import { useViewerServices } from '../viewer-services.tsx';
import { AppBar, ModeButtons, type AppPreviewMode } from './app-bar.tsx';
import './app-preview.css';
import { ConfiguredApp } from './configured-app.tsx';
import { AppPreviewSetupView } from './setup/app-preview-setup-view.tsx';

/** Shows the app that a file describes, the file itself, and how to set it up. */
export default function AppPreviewViewer(context: PresetViewerRenderContext): ReactNode {
  const { document, content, loading, error } = context;
  const { t } = useLocalization();
  // Loading and failure take over the view only while there is no content. Once there is some,
  // reading the file again or failing to do so leaves the app on the screen.
  if (content === '' && loading) return <DocumentSurfacePending label={t('editor.app.loading')} />;
  if (content === '' && error) {
    return (
      <p className="editor-state danger" role="alert" dir="auto">
        {explainFailure(error, t)}
      </p>
    );
  }
  // The path as key gives each file a state of its own, so the mode or the configured text of one
  // app can't carry over to the next.
  return <AppFile key={document.path} path={document.path} name={document.name} content={content} />;
}

interface AppFileProps {
  readonly path: string;
  readonly name: string;
  readonly content: string;
}

function AppFile({ path, name, content }: AppFileProps): ReactNode {
  const { t } = useLocalization();
  const { appPreview } = useViewerServices();
  /** The setup knows the new text before the file is read again. */
  const [view, setView] = useState({
    source: content,
    text: content,
    setups: 0,
    mode: 'preview' as AppPreviewMode,
  });
  // Set during rendering, so React renders again before anything of the old text is shown. It
  // settles after one round, since source then equals content. The count of setups stays, so
  // reading the text that a setup has just written does not start the app anew.
  if (view.source !== content) setView({ ...view, source: content, text: content, mode: 'preview' });
  const { text, setups, mode } = view;
  const setMode = (next: AppPreviewMode): void => setView({ ...view, mode: next });
  const onConfigured = (next: string): void => {
    // Leaves source as it was. Otherwise the old content, still coming in from outside, would
    // count as new and overwrite this text. The higher count changes the key of ConfiguredApp,
    // which is then mounted afresh even if the text is the same.
    setView({ ...view, text: next, setups: setups + 1, mode: 'preview' });
  };

  const { manifest, problem } = useMemo(() => readManifest(text, name), [text, name]);
  const appName = manifest?.name ?? nameOfAppFile(name);
  const source = mode === 'source' && <PlainTextEditor content={text} nodeName={name} readOnly />;
  if (manifest?.launch) {
    return (
      <ConfiguredApp
        key={setups}
        path={path}
        appName={appName}
        content={text}
        apps={appPreview}
        mode={mode}
        onModeChange={setMode}
        onConfigured={onConfigured}
      >
        {source}
      </ConfiguredApp>
    );
  }
  // Without a launch there is no output and nothing to set up again, so only two of the modes are
  // offered here.
  return (
    <section className="app-viewer" aria-label={appName} data-document-surface-ready>
      <AppBar
        name={appName}
        status={manifest ? 'idle' : 'error'}
        label={t(manifest ? 'editor.app.status.notConfigured' : 'editor.app.status.needsAttention')}
      >
        <ModeButtons modes={['preview', 'source']} mode={mode} onModeChange={setMode} />
      </AppBar>
      {source}
      {mode === 'preview' && manifest && (
        <AppPreviewSetupView
          appName={appName}
          appPath={path}
          content={text}
          controller={appPreview}
          onConfigured={onConfigured}
        />
      )}
      {mode === 'preview' && !manifest && (
        <div className="app-state" data-mv-scrollbar="content" role="alert">
          <EmptyState
            title={t('editor.app.setup.invalidTitle')}
            description={t('editor.app.setup.invalidDetail')}
            action={<Button onClick={() => setMode('source')}>{t('editor.app.setup.viewSource')}</Button>}
          />
          <code dir="ltr">{problem}</code>
        </div>
      )}
    </section>
  );
}

const MAX_PROBLEM_LENGTH = 360;

function readManifest(
  text: string,
  fileName: string,
): { manifest: AppPreviewManifest | null; problem: string } {
  // Parsing runs while rendering, so a throw would take the viewer down. It becomes a value
  // instead: either a manifest with an empty problem, or null with the shortened description.
  try {
    return { manifest: parseAppPreviewManifest(text, { appPath: fileName }), problem: '' };
  } catch (error) {
    return { manifest: null, problem: describeError(error).slice(0, MAX_PROBLEM_LENGTH) };
  }
}
