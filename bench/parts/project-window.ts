import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright';
import { launchApplication, type Launch } from '../../e2e/launch.ts';
import { waitForPage } from './wait-for-page.ts';

/** The application with one project, whose tree is shown. */
interface ProjectWindow {
  readonly application: Launch;
  readonly page: Page;
  /** The project's folder. */
  readonly project: string;
  /** Ends the application and removes all that it has stored. */
  end(): Promise<void>;
}

/** `files` are what is in them, by their names. */
export async function openProjectWindow(
  files: Readonly<Record<string, string | Uint8Array>>,
  environment: NodeJS.ProcessEnv = {},
): Promise<ProjectWindow> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const project = path.join(folder, 'project');
  mkdirSync(project);
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(project, name)), { recursive: true });
    writeFileSync(path.join(project, name), content);
  }
  const application = launchApplication({ folder, arguments: [project], environment });
  const end = async () => {
    await application.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  };
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    await page.getByRole('treeitem').first().waitFor();
    return { application, page, project, end };
  } catch (error) {
    await end();
    throw error;
  }
}
