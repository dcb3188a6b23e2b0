/*
 * Limits a worker's console, then adapts its requests and canvases as the setup says.
 */
import type { PageSetup } from '../page-setup.ts';
import { limitConsole } from './parts/limit-console.ts';
import { teachRequests } from './parts/own-schemes.ts';
import { withholdWebgl } from './parts/webgl.ts';

declare const marrovekSetup: PageSetup;

// Runs first in a page's workers.
limitConsole();
// With null, `fetch` stays the browser's own.
if (marrovekSetup.transport !== null) teachRequests(marrovekSetup.transport);
if (!marrovekSetup.webgl) withholdWebgl();
