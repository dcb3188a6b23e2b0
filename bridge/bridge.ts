import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { documentSessionMembers } from './members/document-session-members.ts';
import { localizationMembers } from './members/localization-members.ts';
import { createMemberForms } from './members/member-forms.ts';
import { createNativePaths } from './members/native-paths.ts';
import { projectAppearanceMembers } from './members/project-appearance-members.ts';
import { projectEntryMembers } from './members/project-entry-members.ts';
import { resourceTransferMembers } from './members/resource-transfer-members.ts';
import { serviceMembers } from './members/service-members.ts';
import { forwardSessionPorts, sessionMembers } from './members/session-members.ts';
import { themeMembers } from './members/theme-members.ts';
import { windowMembers } from './members/window-members.ts';
import { workspaceFileMembers } from './members/workspace-file-members.ts';
import { workspaceNavigationMembers } from './members/workspace-navigation-members.ts';

defineBridge((kit) => {
  const forms = createMemberForms(kit);
  const paths = createNativePaths(kit);
  const members: DesktopBridge = {
    ...windowMembers(forms),
    ...workspaceNavigationMembers(forms, paths),
    ...projectEntryMembers(forms),
    ...sessionMembers(forms),
    ...documentSessionMembers(kit, forms),
    ...workspaceFileMembers(kit, forms, paths),
    ...resourceTransferMembers(forms, paths),
    ...localizationMembers(forms),
    ...themeMembers(forms),
    ...projectAppearanceMembers(forms),
    ...serviceMembers(kit, forms),
  };
  kit.publish('marrovekDesktop', members);
  forwardSessionPorts(kit);
});
