/*
 * Lets the user name the project folder that receives the data, either by typing a path or by
 * picking a folder from a tree that opens on demand. Both ways report through the same onChange,
 * and the text itself is held by the parent. The normalized path is derived on each render, for
 * the hint, the error and the selection in the tree.
 */
import { ChevronRight, Folder } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Field, Input } from '#ui/kit/controls/field.tsx';
import { CloudCreateAccessTree } from '../access/cloud-create-access-tree.tsx';
import { normalizeAutomationPath } from './automation-config.ts';

interface AutomationDestinationEditorProps {
  readonly projectId: string;
  /** As it is typed. */
  readonly targetPath: string;
  readonly onChange: (path: string) => void;
}

/** Which folder of the project receives the data. It need not be there yet. */
export function AutomationDestinationEditor(props: AutomationDestinationEditorProps): ReactNode {
  const { projectId, targetPath, onChange } = props;
  const { t } = useLocalization();
  const [isOpen, setIsOpen] = useState(false);
  // Null marks a path that can't be used, and that alone raises the error. The input keeps showing
  // the text as typed, so normalizing never changes it under the user's hands.
  const path = normalizeAutomationPath(targetPath);
  return (
    <>
      <Field
        label={t('automation.destination.projectFolder')}
        hint={t('automation.destination.finalPath', { path: bidiIsolate(`/${path}`) })}
        error={path === null && t('automation.fault.path')}
      >
        <Input
          dir="auto"
          placeholder={t('automation.destination.folderPlaceholder')}
          leadingIcon={<Folder size={14} strokeWidth={1.75} aria-hidden />}
          value={targetPath}
          onChange={(event) => onChange(event.target.value)}
        />
      </Field>
      <button
        type="button"
        className="automation-disclosure"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ChevronRight className="mv-directional-icon" size={14} strokeWidth={1.75} aria-hidden />
        {t('automation.destination.chooseFolders')}
      </button>
      {isOpen && (
        <div ref={scrollIntoView}>
          <CloudCreateAccessTree projectId={projectId} selectedPath={path} onSelect={onChange} />
        </div>
      )}
    </>
  );
}

/** It opens at the end of a long form, and grows when its folders arrive. */
function scrollIntoView(tree: HTMLElement | null): void {
  // As a ref callback it gets the element on mounting and null on unmounting, hence the optional
  // call. It has to stay a function of the module: React calls a ref again when its identity
  // changes, so an inline one would scroll on every render.
  tree?.scrollIntoView({ block: 'center' });
}
