/** Stands for the project while addresses are counted; `invalid` leads nowhere. */
const ORIGIN = 'https://project.invalid';
const MAX_REFERENCE = 4_096;

/** Whether a picture may be named so in a page: beside it in the project, and nowhere else. */
export function isSafeImageReference(value: string): boolean {
  return (
    value.length > 0 &&
    value.length <= MAX_REFERENCE &&
    // oxlint-disable-next-line no-control-regex -- browsers leave them out, and read another address
    !/[\u0000-\u0020\\?#]|^\/|^[a-z][a-z\d+.-]*:/i.test(value) &&
    !value.split('/').some((segment) => /^(?:%2e\.?|\.?%2e|%2e%2e)$/i.test(segment))
  );
}

/** How a page names a file of its project, so that it also finds it elsewhere. */
export function imageSourceReference(
  documentPath: string,
  assetPath: string,
  baseHref: string | null,
): string {
  const page = new URL(encodePath(documentPath), `${ORIGIN}/`);
  const base = baseHref === null ? page : URL.parse(baseHref, page);
  const folder = page.pathname.slice(0, page.pathname.lastIndexOf('/') + 1);
  const isWithin =
    base?.origin === ORIGIN && base.search === '' && base.hash === '' && base.pathname.startsWith(folder);
  if (!isWithin || baseHref?.startsWith('/')) throw new Error('unsupported-base');

  const from = base.pathname.split('/').slice(1, -1);
  const to = encodePath(assetPath).split('/');
  let shared = 0;
  while (shared < from.length && shared < to.length - 1 && from[shared] === to[shared]) shared += 1;
  return [...from.slice(shared).map(() => '..'), ...to.slice(shared)].join('/');
}

function encodePath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/');
}
