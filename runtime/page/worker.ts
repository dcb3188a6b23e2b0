import type { PageSetup } from '../page-setup.ts';
import { teachRequests } from './parts/own-schemes.ts';
import { withholdWebgl } from './parts/webgl.ts';

declare const marrovekSetup: PageSetup;

// Runs first in a page's workers.
if (marrovekSetup.transport !== null) teachRequests(marrovekSetup.transport);
if (!marrovekSetup.webgl) withholdWebgl();
