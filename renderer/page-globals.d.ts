import type { MembersOf } from '#shared/bridge-member.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { LocaleState } from '#shared/localization-contract.ts';
import type { mermaidHostBridge } from '#shared/previews/mermaid-host-bridge.ts';
import type { InitialWorkspaceResult } from '#shared/projects/workspace-navigation-results.ts';
import type {
  InterfaceStyleManifest,
  SubThemeBootstrap,
} from './appearance/first-paint/first-paint-globals.ts';

declare global {
  interface ErrorConstructor {
    stackTraceLimit?: number;
  }
  /** The link to the main process; a page that runs outside the application has none. */
  var marrovekDesktop: DesktopBridge | undefined;
  /** What `first-questions.ts` has asked; missing where there is nobody to ask. */
  var marrovekFirstAnswers:
    | {
        readonly localization: Promise<LocaleState>;
        readonly workspaces: Promise<InitialWorkspaceResult>;
      }
    | undefined;
  /** Only in the hidden page that draws diagrams. */
  var mermaidHost: MembersOf<typeof mermaidHostBridge> | undefined;
  var __MARROVEK_INTERFACE_STYLE_MANIFEST__: InterfaceStyleManifest;
  var __MARROVEK_SUB_THEME_BOOTSTRAP__: SubThemeBootstrap;
}
