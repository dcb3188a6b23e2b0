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
    ['Aptos', 'Calibri', 'Arial'],
  ],
  [['Aptos Display'], ['Aptos Display', 'Avenir Next', 'Arial']],
  [['Cambria'], ['Cambria', 'Georgia', 'Times New Roman']],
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
