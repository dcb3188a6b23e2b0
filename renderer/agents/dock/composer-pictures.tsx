/*
 * Draws the picture references of a draft as a list, with a thumbnail or a plain icon, a mark for
 * the status and a button that removes the picture. It keeps no state of its own: the caller hands
 * in the references, looks up preview URLs and is told by id what to remove, so an item goes away
 * once the caller renders with a shorter list.
 */
import { CircleAlert, ImageIcon, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { describeReference } from '../references/describe-reference.ts';
import type { DraftReference } from '../references/prompt-draft.ts';

interface ComposerPicturesProps {
  readonly pictures: readonly DraftReference[];
  /**
   * A null result is expected here and makes the item fall back to an icon.
   */
  readonly previewUrl: (id: string) => string | null;
  readonly onRemove: (id: string) => void;
}

/** The pictures that go along with the prompt. */
export function ComposerPictures({ pictures, previewUrl, onRemove }: ComposerPicturesProps): ReactNode {
  const { t } = useLocalization();
  if (pictures.length === 0) return null;
  return (
    <ul className="agent-composer-pictures" aria-label={t('agent.reference.selected')}>
      {pictures.map((picture) => {
        const { id, displayName: name, status } = picture;
        // These lines serve both the tooltip, joined by line breaks, and the spoken name, joined
        // by colons: a.png with the single line "Too large" is read as "a.png: Too large". The
        // image can therefore keep an empty alt text.
        const lines = describeReference(picture, t);
        const url = previewUrl(id);
        return (
          <li
            key={id}
            className={`is-${status}`}
            title={[name, ...lines].join('\n')}
            aria-label={[name, ...lines].join(': ')}
          >
            {url === null ? (
              <ImageIcon size={20} strokeWidth={1.5} aria-hidden />
            ) : (
              <img src={url} alt="" draggable={false} />
            )}
            {status === 'resolving' && <PulseGridLoader size="xs" ariaHidden />}
            {status === 'error' && <CircleAlert size={16} strokeWidth={1.75} aria-hidden />}
            <button
              type="button"
              aria-label={t('agent.reference.remove', { name })}
              onClick={() => onRemove(id)}
            >
              <X size={12} strokeWidth={2} aria-hidden />
            </button>
          </li>
        );
      })}
    </ul>
  );
}
