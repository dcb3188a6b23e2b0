/*
 * Declares, feature by feature, which calls and events the bridge offers, and ties each member to
 * the name of its channel. An inquiry carries no input and names at most its result; a request can
 * name its input and then its result; a subscription names what an event brings. Some families
 * nest their members under one key, while others lay them out flat with longer names. Members
 * without type arguments leave their shapes to the defaults of the helpers.
 */
import type { AppPreviewResult } from './app-preview-result.ts';
import type { FeedbackSubmission } from '../desktop/feedback-submission.ts';
import type { TelemetryState } from '../desktop/telemetry-state.ts';
import type { ViewerPackContributionSnapshot } from '../documents/viewers/viewer-pack-records.ts';
import { inquiry, message, request, subscription, type MembersOf } from '../bridge-member.ts';

/**
 * Cancelling takes a bare string rather than an object, unlike the other typed requests here.
 */
export const diagrams = {
  mermaid: {
    render: request('mermaid:render'),
    cancel: request<string>('mermaid:cancel'),
  },
};

/** Pages of the web that lie over a document. */
export const webEmbeds = {
  markdownWebEmbed: {
    create: request('markdown-web-embed:create'),
    setBounds: request('markdown-web-embed:set-bounds'),
    destroy: request('markdown-web-embed:destroy'),
  },
};

/** Format keys that the system or the browser would take before the page sees them. */
export const markdownFormat = {
  setMarkdownFormatShortcutsActive: message<{ active: boolean }>('editor:markdown-format-active'),
  onMarkdownFormatShortcut: subscription<{ readonly type: string }>('editor:markdown-format-shortcut'),
};

/**
 * Derived from the declaration above, so a member added or changed there shows up here without a
 * second edit.
 */
export type MarkdownFormatBridge = MembersOf<typeof markdownFormat>;

/**
 * The channel names are shorter than the member names, so a search for one does not find the
 * other.
 */
export const databasePreviews = {
  openDatabasePreview: request('database-preview:open'),
  readDatabasePreviewPage: request('database-preview:page'),
  closeDatabasePreview: request('database-preview:close'),
};

/** The file that describes an app. */
interface AppFile {
  readonly rootPath: string;
  readonly path: string;
}

/**
 * Start, restart and stop each answer with a state of the app, and later states arrive through the
 * subscription. Those also carry `rootPath`, which AppPreviewResult lacks; together with `path` it
 * gives the same pair that the requests take, so a listener can tell which app is meant.
 */
export const appPreviews = {
  startAppPreview: request<AppFile, AppPreviewResult>('app-preview:start'),
  restartAppPreview: request<AppFile, AppPreviewResult>('app-preview:restart'),
  stopAppPreview: request<AppFile, AppPreviewResult>('app-preview:stop'),
  getAppPreviewLogs: request<AppFile, string>('app-preview:get-logs'),
  openAppPreviewExternal: request<AppFile>('app-preview:open-external'),
  onAppPreviewRuntimeState: subscription<AppPreviewResult & Pick<AppFile, 'rootPath'>>(
    'app-preview:runtime-state',
  ),
};

/** Plug-ins that show documents. */
export const viewerPacks = {
  viewerPacks: {
    getSnapshot: inquiry<ViewerPackContributionSnapshot>('viewer-pack:get-snapshot'),
    installLocal: inquiry('viewer-pack:install-local'),
    disable: request('viewer-pack:disable'),
    uninstall: request('viewer-pack:uninstall'),
    activate: request('viewer-pack:activate'),
    setBounds: request('viewer-pack:set-bounds'),
    destroySession: request('viewer-pack:destroy-session'),
    onSessionState: subscription('viewer-pack:session-state'),
  },
};

/**
 * Setting the level sends that one field and gets the whole state back, so the caller need not ask
 * again.
 */
export const telemetry = {
  getTelemetryState: inquiry<TelemetryState>('telemetry:get-state'),
  getTelemetryDisclosure: inquiry('telemetry:get-disclosure'),
  markTelemetryNoticeSeen: inquiry<TelemetryState>('telemetry:mark-notice-seen'),
  setTelemetryLevel: request<Pick<TelemetryState, 'level'>, TelemetryState>('telemetry:set-level'),
  resetTelemetryIdentity: inquiry('telemetry:reset-identity'),
  onTelemetryStateChanged: subscription<TelemetryState>('telemetry:state-changed'),
};

/**
 * The commands take no input, except the switch for automatic downloads, which is a request.
 */
export const updates = {
  getUpdateState: inquiry('updates:get-state'),
  checkForUpdates: inquiry('updates:check'),
  downloadUpdate: inquiry('updates:download'),
  updateNow: inquiry('updates:update-now'),
  installUpdate: inquiry('updates:install'),
  setAutomaticallyDownloadUpdates: request('updates:set-automatically-download'),
  onUpdateStateChanged: subscription('updates:state'),
};

export const feedback = { submitFeedback: request<FeedbackSubmission>('feedback:submit') };
