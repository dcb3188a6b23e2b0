import type { MermaidHostBridge } from '#shared/previews/mermaid-host-bridge.ts';
import { createMemberForms } from './members/member-forms.ts';

defineBridge((kit) => {
  const { message, subscription } = createMemberForms(kit);
  const host: MermaidHostBridge = {
    onRender: (render) => void subscription('mermaid-host:render')(render),
    complete: message('mermaid-host:result'),
  };
  kit.publish('mermaidHost', host);
});
