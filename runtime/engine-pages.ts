/** What the engine's built-in PDF viewer loads to show itself, inside the frame that holds the document. */
export const PDF_VIEWER_ORIGIN = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/';
/** The schemes of the engine's own pages and of their less trusted parts. */
export const ENGINE_PAGE_SCHEMES: readonly string[] = ['chrome:', 'chrome-untrusted:'];
