/*
 * Edits the name, permission and exclude patterns of one scope, and deletes the scope after a
 * confirmation. Edits gather in a draft kept per scope, and saving sends just the fields that were
 * touched. Before that, the draft's permission is applied to the access points in memory, to tell
 * which rights would take effect again. Saving and deleting share one change, so neither can start
 * while the other runs.
 */
import { useState, type FormEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { SegmentedControl } from '#ui/kit/controls/choice.tsx';
import { Field, Input, TextArea } from '#ui/kit/controls/field.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { listCloudScopes } from '../answers/cloud-questions.ts';
import type { CloudScope } from '../answers/cloud-records.ts';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import { useCloud } from '../answers/cloud.ts';
import { useCloudChange } from '../answers/use-cloud-change.ts';
import { useDraft } from '../answers/use-draft.ts';
import { buildCloudAccessRows, followScopeMode, type CloudAccessRecords } from './access-model.ts';
import { listRestingRights, mayChangeFiles } from './access-permissions.ts';
import { deleteCloudScope, updateCloudScope } from './access-requests.ts';

interface CloudScopeSettingsProps {
  readonly scope: CloudScope;
  readonly records: CloudAccessRecords;
  /**
   * Called after the deletion has succeeded, not when it is merely confirmed.
   */
  readonly onDeleted: () => void;
}

/** What is open of a folder, and under which name. Those of the whole project belong to the project. */
export function CloudScopeSettings({ scope, records, onDeleted }: CloudScopeSettingsProps): ReactNode {
  const { t } = useLocalization();
  const { name, max_mode, exclude, target } = scope;
  // The scope of the whole project is shown but can't be changed here: its fields are disabled,
  // and the footer with save and delete is left out.
  const isWhole = target.kind === 'project_root';
  // The patterns are edited as one text with a pattern per line, and `save` turns that text back
  // into a list. `fields` has a value for each field, `edited` just the changed ones.
  const { fields, edited, edit, discard, settle } = useDraft(`access ${scope.id}`, {
    name,
    max_mode,
    exclude: exclude.join('\n'),
  });
  const { answers } = useCloud();
  const { run, waits, isBusy, failure } = useCloudChange();
  const [isDeleting, setIsDeleting] = useState(false);
  const isEdited = Object.keys(edited).length > 0;
  // Used twice: for the preview of rights below, and for the number of ways in that the delete
  // question warns about.
  const points = buildCloudAccessRows(scope, records);
  // The scope as it would be with the permission now chosen in the form. Nothing is sent for this.
  const opened = { ...scope, max_mode: fields.max_mode };
  // Endpoints have a mode that follows the scope's, so they are carried over to the chosen
  // permission before their rights are examined. Points without an endpoint stay as they are.
  const after = points.map((point) =>
    point.endpoint ? { ...point, endpoint: followScopeMode(opened, point.endpoint) } : point,
  );
  // Tests the saved permission, not the chosen one: the note is meant for going from read-only to
  // read and write, when rights that were resting apply again. A scope saved as `rw` has none
  // resting, so it gets no note.
  const resting =
    max_mode === 'r' ? listRestingRights(after.filter((point) => mayChangeFiles(opened, point))) : [];

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Submitting can also come from the Enter key in the name field, so the button's condition is
    // repeated here.
    if (!isEdited || waits) return;
    // In the draft `exclude` is a string, but the request takes a list. It is split off so that
    // the string can't slip into the change.
    const { exclude: patterns, ...others } = edited;
    // Untouched fields are absent, so saving a new name doesn't send the permission along. The
    // trimmed name has to come after `others` to replace the raw one, and a blank name falls back
    // to the saved one. Patterns are trimmed and blank lines dropped: " dist", "" and "*.tmp"
    // become `dist` and `*.tmp`.
    const change = {
      ...others,
      ...(edited.name !== undefined && { name: edited.name.trim() || name }),
      ...(patterns !== undefined && {
        exclude: patterns
          .split('\n')
          .map((line) => line.trim())
          .filter(Boolean),
      }),
    };
    const isMade = await run((request) => updateCloudScope(request, scope, change, records));
    // The draft is settled only when the change was made and the project's list of scopes counts
    // as current. In other cases the edits are left in the draft.
    if (isMade && answers.isCurrent(listCloudScopes(target.project_id))) settle(edited);
  }

  async function remove(): Promise<void> {
    // After a failure `isDeleting` is still set, so the question stays open and shows the error.
    if (await run((request) => deleteCloudScope(request, scope, records))) onDeleted();
  }

  return (
    <form
      className="cloud-scope-settings"
      aria-label={t('cloud.common.settings')}
      onSubmit={(event) => void save(event)}
    >
      <fieldset disabled={isWhole}>
        <Field label={t('cloud.common.name')} hint={isWhole && t('cloud.scope.projectRootKeepsProjectName')}>
          <Input
            dir="auto"
            placeholder={name}
            value={fields.name}
            onChange={(event) => edit({ name: event.target.value })}
          />
        </Field>
        <div>
          <span>{t('cloud.common.permission')}</span>
          <SegmentedControl
            label={t('cloud.scope.permissionAria')}
            value={fields.max_mode}
            options={[
              { value: 'r', label: t('cloud.scope.readOnly'), disabled: isWhole },
              { value: 'rw', label: t('cloud.scope.readWrite'), disabled: isWhole },
            ]}
            onChange={(mode) => edit({ max_mode: mode })}
          />
          {resting.length > 0 && (
            <small role="status">{t('cloud.scope.rightsApplyAgain', { rights: resting.join(', ') })}</small>
          )}
        </div>
        <Field label={t('cloud.scope.exclude')} hint={t('cloud.scope.excludeHelp')}>
          <TextArea
            spellCheck={false}
            dir="ltr"
            placeholder={'dist\n.cache\n*.tmp'}
            value={fields.exclude}
            onChange={(event) => edit({ exclude: event.target.value })}
          />
        </Field>
      </fieldset>
      {failure && !isDeleting && (
        <p role="alert" dir="auto">
          {t('cloud.message.save-scope-failed', { detail: explainCloudFailure(failure, t) })}
        </p>
      )}
      {!isWhole && (
        <footer>
          <Button tone="primary" type="submit" disabled={!isEdited || waits}>
            {t(isBusy ? 'cloud.common.saving' : 'cloud.common.saveChanges')}
          </Button>
          {isEdited && !isBusy && <Button onClick={discard}>{t('cloud.common.discard')}</Button>}
          {waits && !isBusy && <small role="status">{t('cloud.offline')}</small>}
          <Button disabled={waits} onClick={() => setIsDeleting(true)}>
            {t('cloud.scope.deleteAccess')}
          </Button>
        </footer>
      )}
      {isDeleting && (
        <ConfirmDialog
          question={t('cloud.scope.deleteQuestion', { name: bidiIsolate(name) })}
          detail={t('cloud.scope.deleteHelp', { count: points.length })}
          confirmLabel={t('cloud.scope.deleteConfirm')}
          destructive
          busy={isBusy}
          error={
            failure && t('cloud.message.delete-access-failed', { detail: explainCloudFailure(failure, t) })
          }
          onConfirm={() => void remove()}
          onCancel={() => setIsDeleting(false)}
        />
      )}
    </form>
  );
}
