/** Languages by Windows code page. All others use Windows-1252. */
const codePages: Readonly<Record<string, string>> = {
  'windows-1250': 'cs hr hu pl ro sk sl sq',
  'windows-1251': 'be bg kk mk ru sr uk',
  'windows-1253': 'el',
  'windows-1254': 'az tr',
  'windows-1255': 'he',
  'windows-1256': 'ar fa ur',
  'windows-1257': 'et lt lv',
  'windows-1258': 'vi',
  'windows-874': 'th',
  shift_jis: 'ja',
  'euc-kr': 'ko',
  gbk: 'zh',
  big5: 'zh-tw zh-hk zh-hant',
};

/** Returns the encoding in which Windows programs save plain text in a language. */
export function windowsCodePage(language: string): string {
  const find = (wanted: string) =>
    Object.keys(codePages).find((page) => codePages[page].split(' ').includes(wanted));
  const [name] = language.toLowerCase().split('-');
  return find(language.toLowerCase()) ?? find(name) ?? 'windows-1252';
}
