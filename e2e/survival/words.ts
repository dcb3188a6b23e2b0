import type { Dice } from '#ui/fixtures/dice.ts';

/*
 * Everything that is written is made of words that occur once, such as «17·сад», so that none can disappear unseen.
 * Without them a file is what it was at the start, to the byte.
 */

export interface Word {
  readonly text: string;
  /** As much of it as an editor has shown, or a program has written. */
  shown: string;
  /** It has been in a file, or the application has said so: nothing may take it away any more. */
  saved: boolean;
}

// No letter of them occurs in the files, so that half a word is found as well.
const LETTERS = ['éèê', 'ÄÖÜß', '庭の花', '정원', 'сад', '🌷🌱'];
const WHOLE_WORD = /«\d+·[^«»]*»/g;
const HALF_WORD = /«\d*[^\0-\x7F«]*/g;

export function createWords({ pick }: Dice) {
  const words: Word[] = [];
  const missingFrom = (text: string): Word[] =>
    words.filter(({ shown }) => shown !== '' && !text.includes(shown));

  return Object.freeze({
    create(): Word {
      const word = { text: `«${words.length}·${pick(LETTERS)}»`, shown: '', saved: false };
      words.push(word);
      return word;
    },
    missingFrom,
    within: (text: string) => words.filter(({ shown }) => shown !== '' && text.includes(shown)),
    /** After an orderly end nothing may be missing that was shown. */
    expectAll() {
      for (const word of words) word.saved = word.shown !== '';
    },
    /** The person has taken them back, maybe in part: no more is expected than the text still holds. */
    forgetTaken(taken: readonly Word[], text: string) {
      for (const word of taken) {
        const left = findBeginning(word.text, text);
        word.shown = left.includes('·') ? left : ''; // all words begin alike
        word.saved = false;
      }
    },
    /** What has not been saved may go with the application. */
    forgetUnsaved() {
      for (const word of words) if (!word.saved) word.shown = '';
    },
  });
}

export type Words = ReturnType<typeof createWords>;

/** How much of the word a text holds. */
export function findBeginning(word: string, text: string): string {
  let { length } = word;
  while (!text.includes(word.slice(0, length))) length -= 1;
  return word.slice(0, length);
}

/** Nobody but the person writes code and bold words with these. */
const FORMATS = /[`*]/g;
/** Where somebody goes on with a list or a quote. */
const MARKS_ALONE = /^[ >]*(?:- (?:\[ \] ?)?)?$/gm;

/** What the file would hold had nobody written anything. No line of it is empty, so those that are have been added. */
export function withoutWords(text: string, lineEnding: string): string {
  const written = [WHOLE_WORD, HALF_WORD, FORMATS, MARKS_ALONE].reduce(
    (rest, pattern) => rest.replace(pattern, ''),
    text,
  );
  return written.replaceAll(new RegExp(`(?<=^\uFEFF?)${lineEnding}|${lineEnding}(?=[\r\n])`, 'g'), '');
}
