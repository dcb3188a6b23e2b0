import { createMermaidRenderService } from './render-service.ts';
import { sanitizeMermaidSvg } from './sanitize-svg.ts';

/** The diagrams of the page. */
export const diagrams = createMermaidRenderService(sanitizeMermaidSvg);
