/*
 * The same Chinese character looks different in China, Taiwan and Japan. Where a text names only a font without such
 * characters, the system would choose one for them by itself: here the language of the text chooses.
 */

const SIMPLIFIED_CHINESE = 'PingFang SC, Heiti SC, Microsoft YaHei, Noto Sans CJK SC';
const TRADITIONAL_CHINESE = 'PingFang TC, Heiti TC, Microsoft JhengHei, Noto Sans CJK TC';
const JAPANESE = 'Hiragino Sans, Yu Gothic, Meiryo, Noto Sans CJK JP';
const KOREAN = 'Apple SD Gothic Neo, Malgun Gothic, Noto Sans CJK KR';

const EAST_ASIAN_TEXT =
  /[\u2e80-\u2eff\u3000-\u30ff\u31f0-\u31ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff]/;
const KANA = /[\u3040-\u30ff\u31f0-\u31ff]/;
const HANGUL = /[\uac00-\ud7af]/;

const JAPANESE_FONT =
  /meiryo|yu\s+gothic|yu\s+mincho|ms\s+p?gothic|ms\s+p?mincho|hiragino|游ゴシック|游明朝|メイリオ/i;
const KOREAN_FONT = /malgun|batang|gulim|dotum|apple\s+sd\s+gothic|applemyungjo|맑은\s*고딕|바탕|굴림|돋움/i;
const TRADITIONAL_FONT =
  /jhenghei|mingliu|dfkai|pingfang\s+tc|songti\s+tc|kaiti\s+tc|微軟正黑體|新細明體|細明體|標楷體/i;
/** These have the characters, and stay alone. */
const EAST_ASIAN_FONT = new RegExp(
  [
    'pingfang|heiti|songti|kaiti|fangsong|yahei|dengxian|simhei|simsun|jhenghei|mingliu|dfkai|meiryo',
    'yu\\s+gothic|yu\\s+mincho|ms\\s+p?gothic|ms\\s+p?mincho|hiragino',
    'malgun|batang|gulim|dotum|apple\\s+sd\\s+gothic|applemyungjo',
    '黑体|宋体|楷体|仿宋|等线|微软雅黑|微軟正黑體|細明體|標楷體',
    'noto\\s+sans\\s+cjk|noto\\s+serif\\s+cjk|source\\s+han|arial\\s+unicode',
  ].join('|'),
  'i',
);

/** Changes whatever is drawn at and below the element. A second time changes nothing more. */
export function applyOfficeCjkFontFallbacks(root: HTMLElement): void {
  if (!EAST_ASIAN_TEXT.test(root.textContent)) return;
  for (const element of [
    root,
    ...root.querySelectorAll<HTMLElement | SVGElement>('[style], [font-family]'),
  ]) {
    const text = element.textContent ?? '';
    if (!EAST_ASIAN_TEXT.test(text)) continue;
    const styled = element.style.getPropertyValue('font-family').trim();
    const family = styled || (element.getAttribute('font-family')?.trim() ?? '');
    if (family === '' || EAST_ASIAN_FONT.test(family)) continue;
    const language = element.closest('[lang]')?.getAttribute('lang')?.toLowerCase() ?? '';
    const families = `${family}, ${chooseStack(text, family, language)}`;
    if (styled) {
      element.style.setProperty('font-family', families, element.style.getPropertyPriority('font-family'));
    } else element.setAttribute('font-family', families);
  }
}

function chooseStack(text: string, family: string, language: string): string {
  const fonts =
    language.startsWith('ko') || HANGUL.test(text) || KOREAN_FONT.test(family)
      ? KOREAN
      : language.startsWith('ja') || KANA.test(text) || JAPANESE_FONT.test(family)
        ? JAPANESE
        : /^zh-(?:hant|tw|hk)/.test(language) || TRADITIONAL_FONT.test(family)
          ? TRADITIONAL_CHINESE
          : SIMPLIFIED_CHINESE;
  return [...fonts.split(', ').map((font) => `"${font}"`), '"Arial Unicode MS"', 'sans-serif'].join(', ');
}
