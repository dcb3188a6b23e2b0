import type { ReactNode } from 'react';
import { RENDERER_ASSET_PATHS, resolveRendererPublicAssetUrl } from '#ui/core/renderer-assets.ts';
import { usePreference } from '../../preferences/preference.ts';
import { experimentalSettings } from '../../preferences/preferences.ts';
import { getVisibleImportSources, type ImportSourceId } from './import-sources.ts';
import './project-entry.css';

const { github, gitlab, notion, googleDrive, obsidian, airtable } = RENDERER_ASSET_PATHS.icons.integrations;
const MARKS: Record<ImportSourceId, string> = {
  github,
  gitlab,
  notion,
  'google-drive': googleDrive,
  obsidian,
  airtable,
};

/** The sign of a place that projects come from; its name stands beside it. */
export function ImportSourceMark({ source }: { readonly source: ImportSourceId }): ReactNode {
  return (
    <img alt="" src={resolveRendererPublicAssetUrl(MARKS[source])} width={15} height={15} draggable={false} />
  );
}

/** All of them in a row, so that one sees where an import leads. */
export function ImportPreviewMarks(): ReactNode {
  const sources = getVisibleImportSources(usePreference(experimentalSettings));
  return (
    <span className="project-import-marks">
      {sources.map((source) => (
        <ImportSourceMark key={source} source={source} />
      ))}
    </span>
  );
}
