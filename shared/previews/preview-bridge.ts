/*
 * Ties the members that a page uses for previews to channel names and to the types of what crosses
 * them. Web embeds and database previews are held under an id that the page sends when it creates
 * or opens one; later calls repeat that id to place, read or end it. App previews have no such id
 * and are named by the root and path of their file in every request. Subscriptions bring news that
 * no call asked for, such as the end of an embed or a new runtime state.
 */
import { message, request, subscription, type MembersOf } from '../bridge-member.ts';
import type { ViewPlace } from '../windows/view-place.ts';
import type { AppPreviewResult } from './app-preview-result.ts';
import type {
  DatabaseAnswer,
  DatabaseInfo,
  DatabaseOpenRequest,
  DatabasePage,
  DatabaseReadRequest,
} from './databases/database-records.ts';
import type { DiagramRequest, DiagramResult } from './diagram-records.ts';
import type { WebEmbedScope } from './web-embed-scope.ts';

/**
 * The order of entries matters: `listBridgeArguments` judges a whole family by its first channel.
 * For this table it steps into `mermaid` and asks about `mermaid:render`, so an entry put before
 * it would change which channel decides.
 */
export const diagramBridge = {
  mermaid: {
    render: request<DiagramRequest, DiagramResult>('mermaid:render'),
    cancel: request<string>('mermaid:cancel'),
  },
};

/** Pages of the web that lie over a document. */
export const webEmbedBridge = {
  markdownWebEmbed: {
    /** Completes when the page has loaded. */
    create: request<{
      readonly id: string;
      readonly href: string;
      readonly place: ViewPlace;
      /**
       * `parseWebEmbedScope` is the runtime check for this shape; it throws when the purpose
       * differs or a text is blank or too long.
       */
      readonly capability: WebEmbedScope;
    }>('markdown-web-embed:create'),
    setBounds: message<{ readonly id: string; readonly place: ViewPlace }>('markdown-web-embed:set-bounds'),
    destroy: message<{ readonly id: string }>('markdown-web-embed:destroy'),
    onEnded: subscription<{ readonly id: string }>('markdown-web-embed:ended'),
  },
};

/** Format keys that the system or the browser would take before the page sees them. */
export const markdownFormatBridge = {
  setMarkdownFormatShortcutsActive: message<{ active: boolean }>('editor:markdown-format-active'),
  onMarkdownFormatShortcut: subscription<{ readonly type: string }>('editor:markdown-format-shortcut'),
};

export type MarkdownFormatBridge = MembersOf<typeof markdownFormatBridge>;

/** Every failure is an answer too, and tells only its code. */
export const databasePreviewBridge = {
  openDatabasePreview: request<DatabaseOpenRequest, DatabaseAnswer<DatabaseInfo>>('database-preview:open'),
  readDatabasePreviewPage: request<DatabaseReadRequest, DatabaseAnswer<DatabasePage>>(
    'database-preview:page',
  ),
  closeDatabasePreview: request<{ readonly id: string }, DatabaseAnswer<null>>('database-preview:close'),
};

/** The file that describes an app. */
interface AppFile {
  readonly rootPath: string;
  readonly path: string;
}

/**
 * The runtime state takes only `rootPath` from `AppFile`, while the requests send `path` as well.
 */
export const appPreviewBridge = {
  startAppPreview: request<AppFile, AppPreviewResult>('app-preview:start'),
  restartAppPreview: request<AppFile, AppPreviewResult>('app-preview:restart'),
  stopAppPreview: request<AppFile, AppPreviewResult>('app-preview:stop'),
  getAppPreviewLogs: request<AppFile, string>('app-preview:get-logs'),
  openAppPreviewExternal: request<AppFile>('app-preview:open-external'),
  onAppPreviewRuntimeState: subscription<AppPreviewResult & Pick<AppFile, 'rootPath'>>(
    'app-preview:runtime-state',
  ),
};
