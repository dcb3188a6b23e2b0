/*
 * Draws the pages on which a project or a method is picked. Nothing is saved or searched here: the
 * pages get their data as props and report each choice through a callback, and the view around
 * them decides which screen follows. SetupHero is the common frame, also used by the forms. The
 * only state is the project marked in the list.
 */
import { ChevronRight, FileCode, FolderSearch, Globe, SquareTerminal, type LucideIcon } from 'lucide-react';
import { useId, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { AppPreviewProjectCandidate } from '../../../core/app-preview.ts';
import { Button } from '../../../kit/controls/button.tsx';
import { StatusBadge } from '../../../kit/controls/status-badge.tsx';

/**
 * Each of these is also the name of a screen and a key of SETUP_FORMS. 'project' is not among
 * them, because it has no form of its own.
 */
export type SetupMethod = 'html' | 'url' | 'advanced';

interface SetupHeroProps {
  readonly title: string;
  readonly detail: string;
  readonly children: ReactNode;
}

export function SetupHero({ title, detail, children }: SetupHeroProps): ReactNode {
  return (
    <div className="app-setup__page">
      <h2>{title}</h2>
      <p>{detail}</p>
      {children}
    </div>
  );
}

interface ProjectCardProps {
  readonly project: AppPreviewProjectCandidate;
  readonly isRecommended?: boolean;
}

export function ProjectCard({ project, isRecommended = false }: ProjectCardProps): ReactNode {
  // The folder '.' is the one of the app itself and gets a translated name, while others show
  // their label. The script 'dev' is described as a website of its framework. Any other is named
  // plainly, so a script 'start' reads as the framework followed by 'start'.
  const { framework, script, cwd, directoryLabel, commandLabel } = project;
  const { t } = useLocalization();
  return (
    <div className="app-project">
      <strong>
        {script === 'dev' ? t('editor.app.setup.website', { framework }) : `${framework} ${script}`}
      </strong>
      {isRecommended && <StatusBadge tone="info">{t('editor.app.setup.recommended')}</StatusBadge>}
      <span dir="auto">{cwd === '.' ? t('editor.app.setup.currentFolder') : directoryLabel}</span>
      <code dir="ltr">{commandLabel}</code>
    </div>
  );
}

interface ProjectChoiceProps {
  /** The best first. */
  readonly projects: readonly AppPreviewProjectCandidate[];
  readonly isBusy: boolean;
  readonly onStart: (project: AppPreviewProjectCandidate) => void;
  readonly onOther: () => void;
}

export function ProjectChoice({ projects, isBusy, onStart, onOther }: ProjectChoiceProps): ReactNode {
  const { t } = useLocalization();
  // Radio buttons exclude each other by name across the document, so each list needs a name of its
  // own.
  const group = useId();
  // Holds the id and not the project, so the choice survives a new list with new objects.
  const [selectedId, setSelectedId] = useState<string | null>(null);
  // Before any choice, or when the chosen id is gone from the list, the first project counts,
  // which is the best one. An empty list leaves it undefined, and the start button is then
  // disabled.
  const selected = projects.find(({ id }) => id === selectedId) ?? projects[0];
  return (
    <SetupHero title={t('editor.app.setup.projectsTitle')} detail={t('editor.app.setup.projectsDetail')}>
      <div className="app-setup__list" role="radiogroup" aria-label={t('editor.app.setup.detectedProjects')}>
        {projects.map((project) => (
          <label key={project.id} className="app-setup__option">
            <input
              type="radio"
              name={group}
              checked={project === selected}
              onChange={() => setSelectedId(project.id)}
            />
            <ProjectCard project={project} />
          </label>
        ))}
      </div>
      <Button tone="primary" disabled={isBusy || !selected} onClick={() => selected && onStart(selected)}>
        {t(isBusy ? 'editor.app.setup.starting' : 'editor.app.setup.startSelected')}
      </Button>
      <Button tone="quiet" disabled={isBusy} onClick={onOther}>
        {t('editor.app.setup.anotherMethod')}
      </Button>
    </SetupHero>
  );
}

/**
 * Shown in this order, in every situation. Each row has the method, its icon, its name and its
 * explanation.
 */
const METHODS: readonly (readonly [SetupMethod | 'project', LucideIcon, PageMessageId, PageMessageId])[] = [
  ['project', FolderSearch, 'editor.app.setup.methodProject', 'editor.app.setup.methodProjectDetail'],
  ['html', FileCode, 'editor.app.setup.methodHtml', 'editor.app.setup.methodHtmlDetail'],
  ['url', Globe, 'editor.app.setup.methodUrl', 'editor.app.setup.methodUrlDetail'],
  ['advanced', SquareTerminal, 'editor.app.setup.methodAdvanced', 'editor.app.setup.methodAdvancedDetail'],
];

/**
 * Title and detail for each reason to show the methods. The keys are also the type of the
 * situation prop, so a new situation starts with a row here.
 */
const SITUATIONS = {
  settings: ['editor.app.setup.settingsTitle', 'editor.app.setup.settingsDetail'],
  choice: ['editor.app.setup.methodsTitle', 'editor.app.setup.methodsDetail'],
  'nothing found': ['editor.app.setup.noProjectTitle', 'editor.app.setup.noProjectDetail'],
  unavailable: ['editor.app.setup.detectionUnavailableTitle', 'editor.app.setup.detectionUnavailableDetail'],
} as const satisfies Record<string, readonly [PageMessageId, PageMessageId]>;

interface MethodChoiceProps {
  readonly situation: keyof typeof SITUATIONS;
  readonly onChoose: (method: SetupMethod | 'project') => void;
  readonly onBack?: () => void;
  /**
   * Undefined is allowed explicitly, so a caller can pass on an optional handler without checking
   * it first.
   */
  readonly onCancel?: (() => void) | undefined;
}

/**
 * Both ways out are optional, and a button appears only for the handler that is given. The setup
 * passes onBack in a first setup with projects found, and onCancel when settings are changed.
 * After a search without result neither is there, since no earlier screen is left to return to.
 * The label about suggestions appears only in the two situations where no project can be offered.
 */
export function MethodChoice({ situation, onChoose, onBack, onCancel }: MethodChoiceProps): ReactNode {
  const { t } = useLocalization();
  const [title, detail] = SITUATIONS[situation];
  return (
    <SetupHero title={t(title)} detail={t(detail)}>
      {(situation === 'nothing found' || situation === 'unavailable') && (
        <span className="app-setup__label">{t('editor.app.setup.suggestionsTitle')}</span>
      )}
      <div className="app-setup__list">
        {METHODS.map(([method, Icon, name, explanation]) => (
          <button
            key={method}
            type="button"
            className="app-setup__option"
            data-mv-interaction="navigation"
            onClick={() => onChoose(method)}
          >
            <Icon size={15} strokeWidth={1.75} aria-hidden />
            <span>
              <strong>{t(name)}</strong>
              <span>{t(explanation)}</span>
            </span>
            <ChevronRight size={14} strokeWidth={1.75} aria-hidden />
          </button>
        ))}
      </div>
      {onBack && (
        <Button tone="quiet" onClick={onBack}>
          {t('editor.app.setup.back')}
        </Button>
      )}
      {onCancel && (
        <Button tone="quiet" onClick={onCancel}>
          {t('common.action.cancel')}
        </Button>
      )}
    </SetupHero>
  );
}
