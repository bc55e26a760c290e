/** Names of languages that stand for a code, whatever the service. */
const NAMED: Readonly<Record<string, string>> = {
  chinese: 'zh',
  mandarin: 'zh',
  'simplified chinese': 'zh',
  'traditional chinese': 'zh',
  cantonese: 'yue',
  english: 'en',
  japanese: 'ja',
  korean: 'ko',
}

/** Undefined lets the service find out. */
export function openAiLanguageCode(language: string): string | undefined {
  const wanted = language.trim().toLowerCase()
  if (!wanted || wanted === 'auto') return undefined
  const [code = ''] = (NAMED[wanted] ?? wanted).split(/[-_]/, 1)
  return /^[a-z]{2,3}$/.test(code) ? code : undefined
}

/** This service knows Chinese by its longer code. */
export function elevenLabsLanguageCode(language: string): string | undefined {
  const code = openAiLanguageCode(language)
  return code === 'zh' ? 'zho' : code
}
