import { readCloudArguments } from '#shared/cloud/cloud-address.ts';
import { desktopBridge, type DesktopBridge } from '#shared/desktop-bridge.ts';
import { sessionPort, SESSION_PORT_MESSAGE } from '#shared/item-hosts/session-connection.ts';
import { familyArgument, SERVICE_FAMILIES, type ServiceName } from '#shared/service-families.ts';
import { agentAttachmentMembers } from './members/agent-attachment-members.ts';
import { documentSessionMembers } from './members/document-session-members.ts';
import { workspaceWatchMembers } from './members/workspace-watch-members.ts';
import { membersOf } from './members/members-of.ts';

defineBridge((kit) => {
  const services = (Object.keys(SERVICE_FAMILIES) as ServiceName[]).filter((name) =>
    kit.arguments.includes(familyArgument(name)),
  );
  const members: DesktopBridge = {
    ...membersOf(desktopBridge, kit),
    ...documentSessionMembers(kit),
    ...workspaceWatchMembers(kit),
    getPathForFile: kit.pathOf,
    // It takes a native module that no platform has yet; the page drags within the window instead.
    resourceDragSessionSupported: false,
    services,
    cloudOrigins: readCloudArguments(kit.arguments),
    ...(Object.assign({}, ...services.map((name) => membersOf(SERVICE_FAMILIES[name], kit))) as object),
    ...(services.includes('agents') && agentAttachmentMembers(kit)),
  };
  kit.publish('marrovekDesktop', members);

  // A message port cannot be an answer; the page gets it as a message of its own window.
  kit.on(sessionPort.channel, (binding, ports) => {
    window.postMessage({ type: SESSION_PORT_MESSAGE, binding }, '*', [...ports]);
  });
});
