/**
 * Below this name each app has a host of its own. It belongs to the site of the windows, or the browser would keep no
 * cookies in their frames and nobody could log in; but it shares neither their process nor what another app has stored.
 */
export const APPS_HOST = 'apps.marrovek.localhost';
