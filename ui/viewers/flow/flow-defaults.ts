import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { ZodirAdozDocumentDefaults } from './flow-document.ts';

/** What a new flow begins with, and one that has no title of its own. */
export function getFlowDefaults(fileName: string, t: MessageFormatter): ZodirAdozDocumentDefaults {
  return {
    title: readTitle(fileName) || t('editor.zodiradoz.untitledFlow'),
    prompts: [t('editor.zodiradoz.defaultPrompt.analyze'), t('editor.zodiradoz.defaultPrompt.apply')],
  };
}

function readTitle(fileName: string): string {
  return fileName
    .replace(/\.zodiradoz\.json$/i, '')
    .replace(/\.(?:zodiradoz|marroflow)$/i, '')
    .replaceAll(/[-_]+/g, ' ')
    .trim()
    .replaceAll(/[a-z\d]+/gi, (word) => word[0]!.toUpperCase() + word.slice(1));
}
