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

/** Those that this service wants to be told. Chinese with its dialects and English it finds out by itself. */
const SAUC_CODES: Readonly<Record<string, string>> = {
  ar: 'ar-SA',
  de: 'de-DE',
  es: 'es-MX',
  fr: 'fr-FR',
  id: 'id-ID',
  ja: 'ja-JP',
  ko: 'ko-KR',
  pt: 'pt-BR',
  th: 'th-TH',
}

export const volcengineSaucLanguageCode = (language: string): string | undefined =>
  SAUC_CODES[openAiLanguageCode(language) ?? '']
