/** The SDK in one file, which loads several times as fast as its many. */
type AgentSdk = typeof import('@earendil-works/pi-coding-agent');
const sdkFolder = new URL('.', import.meta.resolve('@earendil-works/pi-coding-agent'));
export const sdk = (await import(new URL('bundle/index.js', sdkFolder).href)) as AgentSdk;

/** Where the SDK's tools look for a path that a model has written. */
interface ToolPaths {
  resolveToCwd(path: string, folder: string): string;
  /** Tries other spellings of a name that doesn't exist. */
  resolveReadPathAsync(path: string, folder: string): Promise<string>;
}
export const toolPaths = (await import(new URL('core/tools/path-utils.js', sdkFolder).href)) as ToolPaths;
