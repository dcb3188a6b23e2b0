import { message, subscription } from '../bridge-member.ts';
import type { DiagramRequest, DiagramResult } from './diagram-records.ts';

/** `mermaidHost`: all that the hidden page which draws diagrams has of the application. */
export const mermaidHostBridge = {
  onRender: subscription<DiagramRequest>('mermaid-host:render'),
  /** Taken only for the diagram that the application waits for. */
  complete: message<DiagramResult & { readonly id: string }>('mermaid-host:result'),
};
