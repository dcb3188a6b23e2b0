/** The largest text that can be edited. */
export const MAX_EDITOR_BYTES = 1024 * 1024;
/** The largest text that can be read. */
export const MAX_READER_BYTES = 32 * 1024 * 1024;
/** The largest file that is held in memory as a whole: served without a range, or saved as an office document. */
export const MAX_LOCAL_FILE_BYTES = 100 * 1024 * 1024;
