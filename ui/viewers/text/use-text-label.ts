/*
 * Chooses among four translated labels, by whether the text can be edited and whether it has a
 * name.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';

interface LabelledText {
  readonly nodeName?: string | undefined;
  readonly readOnly?: boolean | undefined;
}

/** What a screen reader calls the text. */
export function useTextLabel({ nodeName = '', readOnly = true }: LabelledText): string {
  const { t } = useLocalization();
  const kind = readOnly ? 'read' : 'edit';
  // An empty name counts as none, so no label has a gap.
  return nodeName === ''
    ? t(`editor.text.${kind}`)
    : t(`editor.text.${kind}Named`, { name: bidiIsolate(nodeName) });
}
