/*
 * Old fonts of signs have them in the places of other letters. Where such a font is missing there would be boxes.
 */

const SIGNS: Readonly<Record<string, string>> = {
  // Symbol has the Greek letters in the places of ours.
  symbol: '!∀#∃%&∋()∗+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼',
};
const OTHERS: Readonly<Record<string, Readonly<Record<number, string>>>> = {
  symbol: {
    0xa3: '≤',
    0xa5: '∞',
    0xa8: '♦',
    0xab: '↔',
    0xac: '←',
    0xad: '↑',
    0xae: '→',
    0xaf: '↓',
    0xb0: '°',
    0xb1: '±',
    0xb3: '≥',
    0xb4: '×',
    0xb7: '•',
    0xb8: '÷',
    0xb9: '≠',
    0xbb: '≈',
    0xbc: '…',
    0xd0: '∠',
    0xd6: '√',
    0xde: '⇒',
    0xe5: '∑',
    0xf2: '∫',
  },
  wingdings: {
    0x28: '☎',
    0x2a: '✉',
    0x4a: '☺',
    0x6c: '●',
    0x6d: '❍',
    0x6e: '■',
    0x6f: '□',
    0x71: '❑',
    0x72: '❒',
    0x75: '◆',
    0x76: '❖',
    0x77: '⬥',
    0x9f: '•',
    0xa1: '○',
    0xa7: '▪',
    0xa8: '◻',
    0xab: '★',
    0xb2: '⟡',
    0xd8: '➢',
    0xdf: '←',
    0xe0: '→',
    0xe8: '➔',
    0xf0: '⇨',
    0xfb: '✗',
    0xfc: '✓',
    0xfd: '☒',
    0xfe: '☑',
  },
};

/** The letters that look like those of such a font, or null where it is none, or one of them is unknown here. */
export function replaceSignFont(text: string, family: string | undefined): string | null {
  const font = /^["']?(symbol|wingdings)\b(?!\s*\d)/i.exec(family ?? '')?.[1]?.toLowerCase();
  // A bullet is one whatever its font is called.
  if (font === undefined) return text === '\uf0b7' ? '•' : null;
  const letters = Array.from(text, (letter) => {
    const code = letter.codePointAt(0)! & 0xff;
    return letter === ' ' ? letter : (OTHERS[font]![code] ?? SIGNS[font]?.[code - 0x21]);
  });
  return letters.includes(undefined) ? null : letters.join('');
}
