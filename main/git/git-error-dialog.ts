import type { DesktopRuntime, Page } from '#runtime/port.ts';
import { describeError } from '#shared/describe-error.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';

/** Has the system show why a pull or a push has failed, for callers without a place of their own for that. Never fails. */
export type GitErrorDialog = (page: Page, operation: 'pull' | 'push', error: unknown) => Promise<void>;

export function createGitErrorDialog(
  { dialogs, windowOf }: Pick<DesktopRuntime, 'dialogs' | 'windowOf'>,
  t: NativeTranslator,
): GitErrorDialog {
  return async (page, operation, error) => {
    try {
      const box = {
        kind: 'error',
        buttons: [t('native.git.error.ok')],
        default: 0,
        cancel: 0,
        title: t(`native.git.${operation}.error.title`),
        message: t(`native.git.${operation}.error.message`),
        detail: describeError(error).trim() || t('native.git.error.noOutput'),
      } as const;
      await dialogs.ask(box, windowOf(page));
    } catch (problem) {
      console.warn('Unable to show Git operation error dialog:', problem);
    }
  };
}
