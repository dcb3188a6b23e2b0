import { maskSecret } from '#shared/git/cloud-remotes.ts';

/** A name and password in an address. The name alone may be a token; that of a login by key never is. */
const USER_INFO = /\b((?!ssh:|git\+ssh:)[a-z][a-z\d+.-]*:\/\/)[^\s/?#'"]*@/gi;
const PASSWORD = /\b([a-z][a-z\d+.-]*:\/\/[^\s:/?#@'"]*):[^\s/?#'"]*@/gi;
/** The address of an access point on the cloud is its key. */
const ACCESS_KEY = /(\/git\/ap\/)([^\s/'"]+?)(?=\.git\b)/gi;

/** Begins every credential that the application makes for a project on the cloud. */
export const CLOUD_GIT_CREDENTIAL_PREFIX = 'mvg_';
const CLOUD_CREDENTIAL = new RegExp(String.raw`\b${CLOUD_GIT_CREDENTIAL_PREFIX}[\w-]+`, 'g');

/** Git prints addresses as they are configured. What people see, copy or find in a log holds no secret. */
export function hideCredentials(text: string): string {
  return hideUserInfo(text)
    .replace(CLOUD_CREDENTIAL, '[redacted]')
    .replace(ACCESS_KEY, (_, start: string, key: string) => start + maskSecret(key));
}

/** For an address that must still lead to the same place. */
export function hideUserInfo(text: string): string {
  return text.replace(USER_INFO, '$1***@').replace(PASSWORD, '$1:***@');
}
