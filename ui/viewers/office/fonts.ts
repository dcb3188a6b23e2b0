/*
 * Documents of office programs name the fonts of the machine on which they were written. Where this one lacks them,
 * relatives that it has take their place; nothing is fetched.
 */

const SIMPLIFIED_SERIF = ['Songti SC', 'STSong', 'Noto Serif CJK SC'];
const SIMPLIFIED_SANS = ['PingFang SC', 'Microsoft YaHei', 'Noto Sans CJK SC'];
const TRADITIONAL_SERIF = ['Songti TC', 'STSongti-TC-Regular', 'Noto Serif CJK TC'];

/** Families, and the fonts that stand in for them, the best first. */
const RELATIVES: readonly (readonly [families: readonly string[], fonts: readonly string[]])[] = [
  [['宋体', 'SimSun', '新宋体', 'NSimSun'], SIMPLIFIED_SERIF],
  [
    ['黑体', 'SimHei'],
    ['Heiti SC', 'STHeiti', 'PingFang SC', 'Noto Sans CJK SC'],
  ],
  [['等线', 'DengXian', '微软雅黑', 'Microsoft YaHei'], SIMPLIFIED_SANS],
  [
    ['Microsoft JhengHei', '微軟正黑體'],
    ['PingFang TC', 'Heiti TC', 'Noto Sans CJK TC'],
  ],
  [['PMingLiU', 'MingLiU', '新細明體', '細明體'], TRADITIONAL_SERIF],
  [
    ['DFKai-SB', '標楷體'],
    ['Kaiti TC', 'STKaiti-TC-Regular', 'Noto Serif CJK TC'],
  ],
  [
    ['Meiryo', 'MS Gothic'],
    ['Hiragino Sans', 'Yu Gothic', 'Noto Sans CJK JP'],
  ],
  [['MS Mincho'], ['Hiragino Mincho ProN', 'Yu Mincho', 'Noto Serif CJK JP']],
  [['Yu Gothic'], ['YuGothic', 'Hiragino Sans', 'Noto Sans CJK JP']],
  [['Yu Mincho'], ['YuMincho', 'Hiragino Mincho ProN', 'Noto Serif CJK JP']],
  [
    ['Malgun Gothic', 'Gulim', 'Dotum'],
    ['Apple SD Gothic Neo', 'Noto Sans CJK KR'],
  ],
  [['Batang'], ['AppleMyungjo', 'Noto Serif CJK KR']],
  [
    ['仿宋', 'FangSong'],
    ['STFangsong', 'FangSong', 'Noto Serif CJK SC'],
  ],
  [
    ['楷体', 'KaiTi'],
    ['Kaiti SC', 'STKaiti', 'KaiTi', 'Noto Serif CJK SC'],
  ],
  [
    ['Calibri', 'Aptos'],
    ['Aptos', 'Calibri', 'Arial', 'Liberation Sans'],
  ],
  [['Aptos Display'], ['Aptos Display', 'Avenir Next', 'Arial', 'Liberation Sans']],
  [['Cambria'], ['Cambria', 'Georgia', 'Times New Roman', 'Liberation Serif']],
];

const STYLE_ID = 'marrovek-office-font-compatibility';

/**
 * Gives the page the families that documents name and this machine lacks, once. Those that it has stay as they are, in
 * the rest of the window too: a stand-in has only one face, and would take their real bold away.
 */
export function ensureOfficeFontCompatibilityStyles(): void {
  if (document.getElementById(STYLE_ID)) return;
  const style = document.createElement('style');
  style.id = STYLE_ID;
  style.textContent = RELATIVES.flatMap(([families, fonts]) => {
    const sources = fonts.map((font) => `local("${font}")`).join(', ');
    return families
      .filter(isMissing)
      .map((family) => `@font-face { font-family: "${family}"; src: ${sources}; font-display: swap; }`);
  }).join('\n');
  document.head.append(style);
}

/** The system may know a relative of its own with the same widths; that one is better than ours. */
function isMissing(family: string): boolean {
  const pen = new OffscreenCanvas(1, 1).getContext('2d')!;
  const measure = (font: string): number => {
    pen.font = `64px ${font}`;
    return pen.measureText('Hamburg 1,234 ill').width;
  };
  return ['serif', 'monospace'].every((other) => measure(`"${family}", ${other}`) === measure(other));
}

const STACKS = {
  korean: stack('Apple SD Gothic Neo', 'Malgun Gothic', 'Noto Sans CJK KR'),
  japanese: stack('Hiragino Sans', 'Yu Gothic', 'Meiryo', 'Noto Sans CJK JP'),
  traditional: stack('PingFang TC', 'Heiti TC', 'Microsoft JhengHei', 'Noto Sans CJK TC'),
  simplified: stack('PingFang SC', 'Heiti SC', 'Microsoft YaHei', 'Noto Sans CJK SC'),
};

const EAST_ASIAN =
  /[\u2e80-\u2eff\u3000-\u30ff\u31f0-\u31ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff]/;
const KANA = /[\u3040-\u30ff\u31f0-\u31ff]/;
const HANGUL = /[\uac00-\ud7af]/;
const JAPANESE_FONT =
  /meiryo|yu\s+gothic|yu\s+mincho|ms\s+p?gothic|ms\s+p?mincho|hiragino|游ゴシック|游明朝|メイリオ/i;
const KOREAN_FONT = /malgun|batang|gulim|dotum|apple\s+sd\s+gothic|applemyungjo|맑은\s*고딕|바탕|굴림|돋움/i;
const TRADITIONAL_FONT =
  /jhenghei|mingliu|dfkai|pingfang\s+tc|songti\s+tc|kaiti\s+tc|微軟正黑體|新細明體|細明體|標楷體/i;
const OTHER_EAST_ASIAN_FONT =
  /pingfang|heiti|songti|kaiti|fangsong|yahei|dengxian|simhei|simsun|黑体|宋体|楷体|仿宋|等线|微软雅黑|noto\s+(?:sans|serif)\s+cjk|source\s+han|arial\s+unicode/i;
const EAST_ASIAN_FONTS = [JAPANESE_FONT, KOREAN_FONT, TRADITIONAL_FONT, OTHER_EAST_ASIAN_FONT];

/** Text in Chinese, Japanese or Korean under a family without such letters gets one of its language behind it. */
export function applyOfficeCjkFontFallbacks(root: HTMLElement | SVGElement): void {
  const selector = '[style], [font-family]';
  const elements = root.querySelectorAll<HTMLElement | SVGElement>(selector);
  for (const element of root.matches(selector) ? [root, ...elements] : elements) {
    const text = element.textContent;
    if (!EAST_ASIAN.test(text)) continue;
    const inline = element.style.fontFamily.trim();
    const declared = inline || (element.getAttribute('font-family')?.trim() ?? '');
    if (declared === '' || EAST_ASIAN_FONTS.some((fonts) => fonts.test(declared))) continue;
    const language = element.closest('[lang]')?.getAttribute('lang')?.toLowerCase() ?? '';
    const family = `${declared}, ${STACKS[findScript(text, language)]}`;
    if (inline === '') element.setAttribute('font-family', family);
    else element.style.setProperty('font-family', family, element.style.getPropertyPriority('font-family'));
  }
}

function findScript(text: string, language: string): keyof typeof STACKS {
  if (language.startsWith('ko') || HANGUL.test(text)) return 'korean';
  if (language.startsWith('ja') || KANA.test(text)) return 'japanese';
  return /^zh-(?:hant|tw|hk)/.test(language) ? 'traditional' : 'simplified';
}

function stack(...families: readonly string[]): string {
  return [...families, 'Arial Unicode MS'].map((family) => `"${family}"`).join(', ') + ', sans-serif';
}
