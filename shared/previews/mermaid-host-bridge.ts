import { message, subscription } from '../bridge-member.ts';

interface DiagramRequest {
  readonly id: string;
  /** The text of the diagram. */
  readonly source: string;
  readonly config: object;
}

type DiagramResult =
  | { readonly id: string; readonly ok: true; readonly svg: string; readonly timings: object }
  | { readonly id: string; readonly ok: false; readonly error: string };

/** `mermaidHost`: all that the hidden page which draws diagrams has of the application. */
export const mermaidHostBridge = {
  onRender: subscription<DiagramRequest>('mermaid-host:render'),
  /** Taken only for the diagram that the application waits for. */
  complete: message<DiagramResult>('mermaid-host:result'),
};
