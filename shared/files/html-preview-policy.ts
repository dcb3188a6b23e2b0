/**
 * What a web page of a project may load while it is only looked at: files of its own folder, and over a safe connection
 * what cannot act, such as fonts and pictures. It runs and sends nothing. `'self'` are the files' addresses, since the
 * page itself is served from one.
 */
export const SAFE_HTML_PREVIEW_CSP = [
  "default-src 'none'",
  "img-src data: blob: https: 'self'",
  "media-src data: blob: https: 'self'",
  "style-src 'unsafe-inline' https: 'self'",
  "font-src data: https: 'self'",
  "script-src 'none'",
  "connect-src 'none'",
  "object-src 'none'",
  "frame-src 'none'",
  "child-src 'none'",
  "base-uri https: 'self'",
  "form-action 'none'",
].join('; ');

/** The same for a document that the page has made itself, with a script of its own in it. */
export const PAGE_WITH_SCRIPTS_CSP = SAFE_HTML_PREVIEW_CSP.replace(
  "script-src 'none'",
  "script-src 'unsafe-inline'",
);
