import { inquiry, subscription } from '../bridge-member.ts';
import type { ProjectSessionSnapshot } from './project-session-contract.ts';

/** The open projects of the window. */
export const projectSessionBridge = {
  readProjectSessions: inquiry<ProjectSessionSnapshot>('project-sessions:read'),
  onProjectSessionsChanged: subscription<ProjectSessionSnapshot>('project-sessions:changed'),
};
