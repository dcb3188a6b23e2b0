/*
 * Fonts draw some signs of Chinese, Japanese and Korean text differently, so the text says in which language it is.
 */

export interface MarkdownContentLanguageResolution {
  readonly language: string;
  readonly source: 'explicit' | 'document' | 'interface';
}

const SAMPLE_LENGTH = 12_000;

const KANA = /[\u3040-\u30ff\u31f0-\u31ff]/g;
const HANGUL = /[\u1100-\u11ff\u3130-\u318f\uac00-\ud7af]/g;
const HAN = /[\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff]/g;

/** Common signs that the two ways of writing Chinese write differently, in the same order. */
const SIMPLIFIED = /[体国学会发为个们后里台湾与点来说开关问题实际应该还让从么过齐户谈]/g;
const TRADITIONAL = /[體國學會發為個們後裡臺灣與點來說開關問題實際應該還讓從麼過齊戶談]/g;

export function resolveMarkdownContentLanguage(
  text: string,
  interfaceLocale: string,
  explicitLanguage?: string | null,
): MarkdownContentLanguageResolution {
  if (explicitLanguage?.trim()) {
    return { language: normalizeContentLanguage(explicitLanguage), source: 'explicit' };
  }
  const sample = text.slice(0, SAMPLE_LENGTH);
  const count = (signs: RegExp) => sample.match(signs)?.length ?? 0;
  const interfaceLanguage = normalizeContentLanguage(interfaceLocale);
  if (count(KANA) > 1) return { language: 'ja', source: 'document' };
  if (count(HANGUL) > 1) return { language: 'ko', source: 'document' };
  if (count(HAN) <= 1) return { language: interfaceLanguage, source: 'interface' };
  const balance = count(TRADITIONAL) - count(SIMPLIFIED);
  const isTraditional = balance > 0 || (balance === 0 && interfaceLanguage === 'zh-Hant');
  return { language: isTraditional ? 'zh-Hant' : 'zh-Hans', source: 'document' };
}

export function normalizeContentLanguage(tag: string): string {
  const language = tag.trim().replaceAll('_', '-');
  if (/^zh(?:-|$)/i.test(language)) {
    return /hant|-(?:tw|hk|mo)(?:-|$)/i.test(language) ? 'zh-Hant' : 'zh-Hans';
  }
  return /^(ja|ko)(?:-|$)/i.exec(language)?.[1]!.toLowerCase() ?? (language || 'en');
}
