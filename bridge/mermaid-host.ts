/*
 * Publishes the members of the mermaid bridge under the name `mermaidHost`.
 */
import { mermaidHostBridge } from '#shared/previews/mermaid-host-bridge.ts';
import { membersOf } from './members/members-of.ts';

defineBridge((kit) => kit.publish('mermaidHost', membersOf(mermaidHostBridge, kit)));
