const HIDDEN = /(?![\t\n])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu;
/** No indentation is so deep, and no program leaves so many lines free. Some letters show nothing either. */
const EMPTY_STRETCH = /(?:[^\S\n]|[\u115f\u1160\u2800\u3164\uffa0]){60,}|\n(?:[^\S\n]*\n){5,}/gu;

/**
 * Nobody can allow what they cannot see: characters that hide or turn others around are written as their codes, and
 * stretches of blanks, behind which the rest would be out of sight, as their length.
 */
export function revealControls(text: string): string {
  return text
    .replaceAll(EMPTY_STRETCH, (blanks) => ` [\u2423 × ${blanks.length}] `)
    .replaceAll(HIDDEN, (character) => {
      return `\\u${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`;
    });
}
