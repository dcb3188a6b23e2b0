/*
 * Writes changed settings of a cloud project with a PUT request and returns the project parsed
 * from the answer.
 */
import { pathOf } from '../answers/cloud-questions.ts';
import { parseCloudProject, type CloudProject } from '../answers/cloud-records.ts';
import type { RequestCloud } from '../answers/cloud-requests.ts';

export type CloudProjectSettings = Pick<CloudProject, 'name' | 'description' | 'bound_git_branch'>;

/** Sends only what is given, so that the changes of colleagues stay. */
export async function updateCloudProject(
  request: RequestCloud,
  projectId: string,
  { name, description, bound_git_branch: branch }: Partial<CloudProjectSettings>,
): Promise<CloudProject> {
  // An undefined field is left out of the body, while a blank description is sent as null: `{
  // description: '  ' }` becomes `{ description: null }`. Blank names and branches are not stopped
  // here; the form checks them.
  return parseCloudProject(
    await request(pathOf(projectId), {
      method: 'PUT',
      body: {
        ...(name !== undefined && { name: name.trim() }),
        ...(description !== undefined && { description: description.trim() || null }),
        ...(branch !== undefined && { bound_git_branch: branch.trim() }),
      },
    }),
  );
}
