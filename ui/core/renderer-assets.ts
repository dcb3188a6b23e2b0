/**
 * The pictures beside the page, by their role. The signs of agents and services are our own drawings, not their makers'
 * logos.
 */
export const RENDERER_ASSET_PATHS = {
  brand: {
    marro: {
      /** For dark surfaces. */
      dark: 'assets/brand/marro/marro-dark.svg',
      lite: 'assets/brand/marro/marro-lite.svg',
    },
  },
  icons: {
    agents: {
      chatgpt: { light: 'assets/icons/agents/chatgpt.svg' },
      claude: { light: 'assets/icons/agents/claude.svg' },
      codex: { light: 'assets/icons/agents/codex-light.svg', dark: 'assets/icons/agents/codex-dark.svg' },
      cursor: { light: 'assets/icons/agents/cursor.svg', dark: 'assets/icons/agents/cursor-dark.svg' },
      hermes: { light: 'assets/icons/agents/hermes.svg' },
      manus: { light: 'assets/icons/agents/manus.svg' },
      opencode: { light: 'assets/icons/agents/opencode.svg' },
      pi: { light: 'assets/icons/agents/pi.svg', dark: 'assets/icons/agents/pi-dark.svg' },
      workbuddy: { light: 'assets/icons/agents/workbuddy.svg' },
      builtInAgent: {
        light: 'assets/icons/agents/built-in-agent.svg',
        dark: 'assets/icons/agents/built-in-agent-dark.svg',
      },
    },
    integrations: {
      airtable: 'assets/icons/integrations/airtable.svg',
      /** For dark surfaces. */
      gitInverse: 'assets/icons/integrations/git-inverse.svg',
      github: 'assets/icons/integrations/github.svg',
      gitlab: 'assets/icons/integrations/gitlab.svg',
      gmail: 'assets/icons/integrations/gmail.svg',
      googleCalendar: 'assets/icons/integrations/google-calendar.svg',
      googleDocs: 'assets/icons/integrations/google-docs.svg',
      googleDrive: 'assets/icons/integrations/google-drive.svg',
      googleSheets: 'assets/icons/integrations/google-sheets.svg',
      linear: 'assets/icons/integrations/linear.svg',
      notion: 'assets/icons/integrations/notion.svg',
      obsidian: 'assets/icons/integrations/obsidian.svg',
      slack: 'assets/icons/integrations/slack.svg',
      supabase: 'assets/icons/integrations/supabase.svg',
    },
    ui: {
      folder: 'assets/icons/ui/folder.svg',
    },
  },
  media: {
    /** Of the cloud's dialog: signing in, and publishing a project. */
    demos: {
      authenticationFlow: 'assets/media/demos/authentication-flow.gif',
      cloudConnectionFlow: 'assets/media/demos/cloud-connection-flow.gif',
    },
    diagrams: {
      agentFilesystemArchitectureComparison:
        'assets/media/diagrams/agent-filesystem-architecture-comparison.svg',
      integrationContentExport: 'assets/media/diagrams/integration-content-export.svg',
    },
    /** Of the application itself, with a project that was made for them. */
    screenshots: {
      csvAgentDark: 'assets/media/screenshots/csv-agent-dark.png',
      editorAgentLight: 'assets/media/screenshots/editor-agent-light.png',
      marrovekEditorOverview: 'assets/media/screenshots/marrovek-editor-overview.png',
    },
  },
} as const;

/** The address of a picture. No path leads out of the folder that holds them. */
export function resolveRendererPublicAssetUrl(path: string, base = './'): string {
  const isUnsafe =
    /[\\?#]|^[a-z][a-z0-9+.-]*:/i.test(path) || path.split('/').some((name) => /^\.{0,2}$/.test(name));
  if (isUnsafe)
    throw new Error(`Renderer public asset paths must be safe repository-relative paths: ${path}`);
  return `${base}${base.endsWith('/') ? '' : '/'}${path}`;
}
