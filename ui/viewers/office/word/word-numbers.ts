/** Letters that count, by the name of the way of counting. After the last one they are doubled: z, aa, bb. */
const LETTERS: Readonly<Record<string, string>> = {
  lowerLetter: 'abcdefghijklmnopqrstuvwxyz',
  upperLetter: 'ABCDEFGHIJKLMNOPQRSTUVWXYZ',
  russianLower: 'абвгдежзиклмнопрстуфхцчшщыэюя',
  russianUpper: 'АБВГДЕЖЗИКЛМНОПРСТУФХЦЧШЩЫЭЮЯ',
  hebrew2: 'אבגדהוזחטיכלמנסעפצקרשת',
  arabicAlpha: 'أبتثجحخدذرزسشصضطظعغفقكلمنهوي',
  aiueo: 'アイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモヤユヨラリルレロワヲン',
  iroha: 'イロハニホヘトチリヌルヲワカヨタレソツネナラムウヰノオクヤマケフコエテアサキユメミシヱヒモセス',
  ganada: '가나다라마바사아자차카타파하',
  chosung: 'ㄱㄴㄷㄹㅁㅂㅅㅇㅈㅊㅋㅌㅍㅎ',
  ideographTraditional: '甲乙丙丁戊己庚辛壬癸',
  ideographZodiac: '子丑寅卯辰巳午未申酉戌亥',
  decimalEnclosedCircle: '①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳',
};
const ROMAN: readonly (readonly [number, string])[] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
];
const IDEOGRAPHS =
  /^(?:chineseCounting|chineseCountingThousand|japaneseCounting|taiwaneseCounting|taiwaneseCountingThousand|ideographDigital)$/;

/** A number of a list or page, in one of the ways of counting that documents know. Unknown ones count in digits. */
export function formatWordNumber(value: number, format: string | null | undefined = 'decimal'): string {
  const letters = Array.from(LETTERS[format ?? ''] ?? '');
  if (letters.length > 0 && value > 0) {
    const letter = letters[(value - 1) % letters.length]!;
    return letter.repeat(Math.min(20, Math.ceil(value / letters.length)));
  }
  if (format === 'lowerRoman' || format === 'upperRoman') {
    const number = toRoman(value);
    return format === 'lowerRoman' ? number : number.toUpperCase();
  }
  if (format === 'none') return '';
  if (format === 'decimalZero') return String(value).padStart(2, '0');
  if (format === 'numberInDash') return `- ${value} -`;
  if (IDEOGRAPHS.test(format ?? '') && value > 0 && value < 100) return toIdeographs(value);
  return String(value);
}

function toRoman(value: number): string {
  if (value < 1 || value > 4_999) return String(value);
  let rest = value;
  let text = '';
  for (const [size, letters] of ROMAN) {
    text += letters.repeat(Math.floor(rest / size));
    rest %= size;
  }
  return text;
}

function toIdeographs(value: number): string {
  const digits = '〇一二三四五六七八九';
  const tens = Math.floor(value / 10);
  const ten = tens === 0 ? '' : `${tens === 1 ? '' : digits[tens]}十`;
  return ten + (value % 10 === 0 ? '' : digits[value % 10]);
}
