/**
 * The origin that may read the answer: null when the request names none, as those of pictures and media do, and false
 * when it comes from anywhere but the application's own page.
 */
export function getTrustedCorsOrigin(request: Request, applicationUrl: string): string | null | false {
  const origin = request.headers.get('origin');
  if (!origin) return null;
  return origin === URL.parse(applicationUrl)?.origin ? origin : false;
}
