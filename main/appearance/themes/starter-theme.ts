/** A theme with one of everything that an author may want to change first. */
export function createStarterThemeCss(id: string, name: string): string {
  return `/* Edit public MarroVek tokens, save, then return to Appearance. */
@marrovek-theme {
  id: ${id};
  name: ${name};
  version: 1.0.0;
  compatible-root-themes: default;
  modes: light dark;
}

@marrovek application {
  :root {
    --mv-canvas: #fafafa;
    --mv-accent: #2563eb;
  }

  .dark .theme-root {
    --mv-canvas: #161616;
    --mv-accent: #60a5fa;
  }
}

@marrovek typography {
  :root {
    --mv-text-size-content: 16px;
    --mv-text-size-conversation: 14px;
    --mv-code-font-size: 13px;
    --mv-terminal-font-size: 13px;
  }
}

@marrovek markdown {}

@marrovek csv {}
`;
}
