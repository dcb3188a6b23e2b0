/*
 * Shows the name, description and bound branch of a cloud project, and lets whoever may manage the
 * project change them. The saved project comes in as a cloud answer, and a draft keyed by the
 * project id lies over it while somebody types. Saving sends the edited values alone, hands the
 * returned project to the answers under the question it was read with, and then settles the draft.
 * Connecting the folder again and removing its remote stand below the form, outside the part that
 * needs the project's answer.
 */
import { Users } from 'lucide-react';
import { useState, type FormEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { Field, Input, TextArea } from '#ui/kit/controls/field.tsx';
import { getCloudProject } from '../answers/cloud-questions.ts';
import type { CloudProject } from '../answers/cloud-records.ts';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import { useCloud, useCloudAnswer } from '../answers/cloud.ts';
import { useCloudChange } from '../answers/use-cloud-change.ts';
import { useDraft } from '../answers/use-draft.ts';
import type { CloudProjectPageProps } from '../dialog/cloud-page-props.ts';
import { CloudAnswered, CloudPage } from '../dialog/cloud-page.tsx';
import './cloud-project-settings-form.css';
import { ConnectAgain } from './connect-again.tsx';
import { RemoveCloudRemote } from './remove-cloud-remote.tsx';
import { updateCloudProject, type CloudProjectSettings } from './update-cloud-project.ts';

/** Where the service binds a project that has no branch of its own. */
const USUAL_BRANCH = 'main';

export function CloudProjectSettingsForm(page: CloudProjectPageProps): ReactNode {
  const { t } = useLocalization();
  const { openCloudWebPage } = useCloud();
  const project = useCloudAnswer(getCloudProject(page.projectId));
  // One permission, `project.settings.manage`, decides both whether the team button appears and
  // whether the fields can be changed. Without it the form is still shown, but read-only.
  return (
    <CloudPage
      title={t('cloud.route.settings.label')}
      answers={[project]}
      onBack={() => page.onShow('contents')}
      actions={
        page.may('project.settings.manage') && (
          <Button
            leadingIcon={<Users size={14} strokeWidth={1.75} aria-hidden />}
            title={t('cloud.common.openWeb')}
            onClick={() => openCloudWebPage('team', page.projectId)}
          >
            {t('cloud.route.team.label')}
          </Button>
        )
      }
    >
      <CloudAnswered answer={project} label={t('cloud.loading.project')}>
        {(saved) => <SettingsForm project={saved} canChange={page.may('project.settings.manage')} />}
      </CloudAnswered>
      <ConnectAgain {...page} />
      <RemoveCloudRemote {...page} />
    </CloudPage>
  );
}

interface SettingsFormProps {
  readonly project: CloudProject;
  /** Others may read it. */
  readonly canChange: boolean;
}

function SettingsForm({ project, canChange }: SettingsFormProps): ReactNode {
  const { t } = useLocalization();
  const { answers } = useCloud();
  // A project without a bound branch, be it null or empty, shows `main` in the field. Saving reads
  // `edited` and not `fields`, so what is displayed and what is sent are two different sets.
  const { fields, edited, edit, discard, settle } = useDraft<CloudProjectSettings>(`settings ${project.id}`, {
    name: project.name,
    description: project.description,
    bound_git_branch: project.bound_git_branch || USUAL_BRANCH,
  });
  const { waits, isBusy, failure, run } = useCloudChange();
  const [isSaved, setIsSaved] = useState(false);
  const isEdited = Object.keys(edited).length > 0;
  // Gives false for a filled field and the message for one that is blank, so the same call serves
  // as the field's error and as the test for completeness. A name of two spaces counts as blank,
  // because the update trims it too. The description may be empty.
  const needed = (name: 'name' | 'bound_git_branch') =>
    fields[name].trim() === '' && t(`cloud.settings.${name === 'name' ? 'nameNeeded' : 'branchNeeded'}`);
  const isComplete = !needed('name') && !needed('bound_git_branch');
  const attributesOf = (name: keyof CloudProjectSettings) => ({
    value: fields[name],
    dir: 'auto' as const,
    readOnly: !canChange,
    onChange({ target }: { readonly target: { readonly value: string } }) {
      edit({ [name]: target.value });
      // The saved notice belongs to the values before this keystroke. Left set, it would come back
      // as soon as the edits were gone again.
      setIsSaved(false);
    },
  });

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Repeats the conditions that disable the submit button, so a submit event that arrives under
    // one of them sends nothing.
    if (!isEdited || !isComplete || waits) return;
    const isMade = await run(async (request) =>
      answers.learn(getCloudProject(project.id), await updateCloudProject(request, project.id, edited)),
    );
    // `edited` is the value from the render in which the form was submitted, so the draft is
    // settled with exactly what was sent. After a failure the edits stay, and with them the
    // message and the chance to try again.
    if (isMade) settle(edited);
    setIsSaved(true); // or only its answer was lost: then nothing is left to be saved
  }

  return (
    <form className="cloud-project-settings" onSubmit={(event) => void save(event)}>
      <Field label={t('cloud.common.name')} error={needed('name')}>
        <Input {...attributesOf('name')} />
      </Field>
      <Field label={t('cloud.settings.description')}>
        <TextArea {...attributesOf('description')} />
      </Field>
      <Field
        label={t('cloud.settings.branch')}
        hint={t('cloud.settings.branchHint')}
        error={needed('bound_git_branch')}
      >
        <Input {...attributesOf('bound_git_branch')} />
      </Field>
      {failure && isEdited && (
        <p role="alert" dir="auto">
          {t('cloud.settings.saveFailed', { detail: explainCloudFailure(failure, t) })}
        </p>
      )}
      {!canChange && <p>{t('cloud.settings.readOnly')}</p>}
      {(canChange || isEdited) && (
        <footer>
          {canChange && (
            <Button tone="primary" type="submit" disabled={!isEdited || !isComplete || waits}>
              {t(isBusy ? 'cloud.common.saving' : 'cloud.common.saveChanges')}
            </Button>
          )}
          {isEdited && !isBusy && (
            <Button
              onClick={() => {
                discard();
                // A failed save sets `isSaved` too. Discarding its edits without this reset would
                // announce them as saved.
                setIsSaved(false);
              }}
            >
              {t('cloud.common.discard')}
            </Button>
          )}
          {isSaved && !isEdited && <small role="status">{t('cloud.settings.saved')}</small>}
        </footer>
      )}
    </form>
  );
}
