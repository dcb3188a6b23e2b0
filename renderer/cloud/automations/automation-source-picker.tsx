/*
 * Lets the user search the provider's resources and pick one as the source. Typing changes the
 * search text at once, but the text that is really asked for follows only after a short pause. A
 * list of pages hangs below it, where each page asks for its own part and renders the next one
 * inside itself. A pick is turned into a source selection and handed to the parent, which also
 * decides about typing an id or cancelling.
 */
import { Search } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { Input } from '#ui/kit/controls/field.tsx';
import { useCloudAnswer } from '../answers/cloud.ts';
import { CloudAnswered } from '../dialog/cloud-page.tsx';
import { selectAutomationResource, type AutomationSourceSelection } from './automation-config.ts';
import { listCloudAutomationProviderResources, type AutomationProvider } from './automation-questions.ts';

const TYPING_MS = 250;

interface AutomationSourcePickerProps {
  readonly provider: AutomationProvider;
  readonly selected: AutomationSourceSelection | null;
  /**
   * Already translated; null when there is nothing to complain about.
   */
  readonly error: string | null;
  readonly onChange: (source: AutomationSourceSelection) => void;
  /** The user rather types an id. */
  readonly onManual: () => void;
  /** Keeps what is chosen already. */
  readonly onCancel?: () => void;
}

/** Finds what is to be copied among all that the connected account can see. */
export function AutomationSourcePicker(props: AutomationSourcePickerProps): ReactNode {
  const { provider, selected, error, onChange, onManual, onCancel } = props;
  const { t } = useLocalization();
  const [search, setSearch] = useState('');
  // What the list is asked for, trailing the input. It also serves as the key of the first page,
  // so a new search throws away the old pages along with their opened state.
  const [asked, setAsked] = useState('');
  useEffect(() => {
    // Every change of the text clears the timer of the one before. Three letters typed 100 ms
    // apart lead to one search, 250 ms after the last. A space added at the end is trimmed away,
    // so the question stays the same.
    const timer = setTimeout(() => setAsked(search.trim()), TYPING_MS);
    return () => clearTimeout(timer);
  }, [search]);
  const label = t('automation.resource.searchProvider', { provider: bidiIsolate(provider.display_name) });
  return (
    <div className="automation-picker">
      <Input
        type="search"
        aria-label={label}
        aria-invalid={error !== null || undefined}
        placeholder={label}
        leadingIcon={<Search size={14} strokeWidth={1.75} aria-hidden />}
        value={search}
        dir="auto"
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter') event.preventDefault(); // the form around is not done yet
        }}
      />
      <div className="automation-resources" data-mv-scrollbar="content">
        <ResourcePage
          key={asked}
          provider={provider.provider}
          search={asked}
          cursor=""
          selectedId={selected?.resourceId}
          onChange={onChange}
        />
      </div>
      {error !== null && <p role="alert">{error}</p>}
      <footer>
        <Button tone="quiet" isCompact onClick={onManual}>
          {t('automation.resource.enterIdInstead')}
        </Button>
        {onCancel && (
          <Button tone="quiet" isCompact onClick={onCancel}>
            {t('common.action.cancel')}
          </Button>
        )}
      </footer>
    </div>
  );
}

interface ResourcePageProps {
  readonly provider: string;
  readonly search: string;
  readonly cursor: string;
  /**
   * Undefined without a source, so that no button appears pressed.
   */
  readonly selectedId: string | undefined;
  readonly onChange: (source: AutomationSourceSelection) => void;
}

/** The pages that follow stand in it. */
function ResourcePage(page: ResourcePageProps): ReactNode {
  const { provider, search, cursor, selectedId, onChange } = page;
  const { t } = useLocalization();
  // The first page passes an empty cursor, and each later one the cursor that its predecessor's
  // answer gave as next.
  const answer = useCloudAnswer(listCloudAutomationProviderResources(provider, search, cursor));
  // Belongs to this page alone. Once set, the button gives way to the following page, which has
  // its own button if there is still more.
  const [hasMore, setHasMore] = useState(false);
  // The key of a button joins type and id, so a page and a table with the same id don't collide.
  // "No matches" needs an empty first page with no further cursor; an empty page that has a next
  // one still offers to load it. Resources the account may not read stay visible but disabled, and
  // their title says why.
  return (
    <CloudAnswered answer={answer} label={t('automation.resource.loading')}>
      {({ resources, next }) => (
        <>
          {resources.map((resource) => (
            <button
              key={`${resource.type} ${resource.id}`}
              type="button"
              aria-pressed={resource.id === selectedId}
              disabled={!resource.authorized}
              title={
                resource.authorized
                  ? resource.name
                  : t('automation.resource.notAuthorized', { name: bidiIsolate(resource.name) })
              }
              onClick={() => onChange(selectAutomationResource(resource))}
            >
              <span dir="auto">{resource.name}</span>
              <small dir="auto">
                {resource.authorized ? resource.subtitle || resource.type : t('automation.resource.noAccess')}
              </small>
            </button>
          ))}
          {resources.length === 0 && next === '' && cursor === '' && (
            <p>{t('automation.resource.noMatches')}</p>
          )}
          {next !== '' &&
            (hasMore ? (
              <ResourcePage {...page} cursor={next} />
            ) : (
              <Button tone="quiet" isCompact onClick={() => setHasMore(true)}>
                {t('cloud.common.loadMore')}
              </Button>
            ))}
        </>
      )}
    </CloudAnswered>
  );
}
