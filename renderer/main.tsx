/*
 * Starts the page: it takes the bridge and the early answers from the globals, creates the
 * workspaces and the React root, and then shows the application once its texts are there. The
 * handlers for the whole window are installed between loading the texts and the first render. A
 * failure anywhere on that way replaces the application with a plain failure page. Without a
 * bridge the page still starts, but shows a failure page too.
 */
import type { ComponentType, ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { LocalizationProvider, useLocalization } from '#localization/localization-provider.tsx';
import { bootstrapRendererLocalization } from '#localization/renderer-localization.ts';
import { setCloudAddresses } from '#shared/cloud/cloud-address.ts';
import { hasService } from '#shared/has-service.ts';
import { pasteWithoutZeros } from '#ui/kit/controls/paste-without-zeros.ts';
import { stayInText } from '#ui/kit/controls/stay-in-text.ts';
import { undoOnlyWhereFocused } from '#ui/kit/controls/undo-where-focused.ts';
import { connectNativeSurfaces } from '#ui/kit/overlays/native-surfaces.ts';
import { ignoreSecondClickBelow } from '#ui/kit/overlays/second-click.ts';
import '#ui/kit/styles/index.css';
import { ApplicationFailure } from './window/application-failure.tsx';
import { ApplicationRenderBoundary } from './window/application-render-boundary.tsx';
import { ApplicationRoot } from './application-root.tsx';
import { createWindowWorkspaces } from './projects/window-workspaces.ts';
import { bindMarkdownFormatShortcutBridge } from './files/markdown-format-shortcut-bridge.ts';
import { saveDocumentsOnRequest } from './files/save-before-closing.ts';
import { connectDiagrams } from './previews/diagram-transport.ts';
import { connectWebEmbeds } from '#ui/viewers/markdown/embeds/web-embeds.ts';

Error.stackTraceLimit = 10; // first-questions.ts has removed it, so that this code loads sooner

const desktop = globalThis.marrovekDesktop;
/**
 * These are promises already under way. They are passed on without being awaited here, so neither
 * holds up the other.
 */
const answers = globalThis.marrovekFirstAnswers;
/**
 * Undefined without a bridge, which Application checks before it draws anything that needs one.
 */
const workspaces = desktop && createWindowWorkspaces(desktop, answers?.workspaces);
if (desktop) setCloudAddresses(desktop.cloudOrigins);
const root = createRoot(document.querySelector('#root')!);
// This module doesn't wait for it: the texts of a language are loaded behind it.
void showApplication();

async function showApplication(): Promise<void> {
  try {
    // Awaited first, since the provider below needs the state and both catalogs for its first
    // render.
    const { state, catalog, fallbackCatalog, loadCatalog, client } = await bootstrapRendererLocalization(
      desktop,
      answers?.localization,
    );
    // A bridge may lack a service, so what depends on one is connected only after asking for it.
    if (desktop && hasService(desktop, 'markdown-format')) bindMarkdownFormatShortcutBridge(desktop);
    pasteWithoutZeros();
    undoOnlyWhereFocused();
    stayInText();
    ignoreSecondClickBelow();
    connectNativeSurfaces(desktop);
    connectDiagrams(desktop);
    if (desktop && hasService(desktop, 'web-embeds')) connectWebEmbeds(desktop.markdownWebEmbed);
    if (desktop) saveDocumentsOnRequest(desktop);
    // Still inside the try: a harness that fails to load ends on the failure page as well.
    const Screen = await chooseScreen();
    root.render(
      <LocalizationProvider
        initialState={state}
        initialCatalog={catalog}
        fallbackCatalog={fallbackCatalog}
        loadCatalog={loadCatalog}
        client={client}
      >
        <Screen />
      </LocalizationProvider>,
    );
  } catch (error) {
    // The texts below are fixed English, because the catalogs may be the very thing that is
    // missing.
    console.error('MarroVek could not load its texts:', error);
    root.render(
      <ApplicationFailure
        title="MarroVek couldn’t start"
        description="Its texts couldn’t be loaded. Reload the window to try again."
        refreshLabel="Reload"
        unsavedWarning="Some changes couldn’t be saved. If you reload now, they are lost."
      />,
    );
  }
}

/** No release has test screens: the build leaves out what stands behind this condition. */
async function chooseScreen(): Promise<ComponentType> {
  if (import.meta.env.MODE !== 'production') {
    const { findHarness } = await import('./harnesses/harnesses.ts');
    // When no harness is found, development shows the same application as a release.
    return (await findHarness()) ?? Application;
  }
  return Application;
}

function Application(): ReactNode {
  const { t } = useLocalization();
  // Looked up here, above the boundary, which gets them as finished strings and needs no lookup
  // after a crash below it.
  const texts = {
    title: t('shell.renderFailure.title'),
    description: t('shell.renderFailure.description'),
    refreshLabel: t('shell.renderFailure.reload'),
    unsavedWarning: t('shell.renderFailure.unsaved'),
  };
  // Without a bridge there are no workspaces either; testing both also narrows both types for the
  // code below.
  if (!desktop || !workspaces) return <ApplicationFailure {...texts} />;
  return (
    <ApplicationRenderBoundary {...texts}>
      <ApplicationRoot {...{ desktop, workspaces }} />
    </ApplicationRenderBoundary>
  );
}
