import { desktopBridge, type DesktopBridge } from '#shared/desktop-bridge.ts';
import { sessionPort, SESSION_PORT_MESSAGE } from '#shared/item-hosts/session-connection.ts';
import { familyArgument, SERVICE_FAMILIES, type ServiceBridge } from '#shared/service-families.ts';
import { agentAttachmentMembers } from './members/agent-attachment-members.ts';
import { documentSessionMembers } from './members/document-session-members.ts';
import { workspaceWatchMembers } from './members/workspace-watch-members.ts';
import { membersOf } from './members/members-of.ts';

defineBridge((kit) => {
  const isAnswered = (family: string) => kit.arguments.includes(familyArgument(family));
  const services = Object.entries(SERVICE_FAMILIES).filter(([family]) => isAnswered(family));
  const members: DesktopBridge = {
    ...membersOf(desktopBridge, kit),
    ...documentSessionMembers(kit),
    ...workspaceWatchMembers(kit),
    getPathForFile: kit.pathOf,
    // It takes a native module that no platform has yet; the page drags within the window instead.
    resourceDragSessionSupported: false,
    ...(Object.assign({}, ...services.map(([, table]) => membersOf(table, kit))) as Partial<ServiceBridge>),
    ...(isAnswered('agents') && agentAttachmentMembers(kit)),
  };
  kit.publish('marrovekDesktop', members);

  // A message port cannot be an answer; the page gets it as a message of its own window.
  kit.on(sessionPort.channel, (binding, ports) => {
    window.postMessage({ type: SESSION_PORT_MESSAGE, binding }, '*', [...ports]);
  });
});
