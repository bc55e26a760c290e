import { createCssVariablesTheme, createHighlighterCore, type HighlighterCore } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'
import { loadGrammar } from './grammars'
import type { HighlightAnswer, HighlightedLine, HighlightRequest } from './highlight'

const theme = createCssVariablesTheme({ name: 'variables', variablePrefix: '--code-', fontStyle: false })
let highlighter: Promise<HighlighterCore> | undefined

addEventListener('message', ({ data }: MessageEvent<HighlightRequest>) => {
  void highlight(data).then((lines) => postMessage({ id: data.id, lines } satisfies HighlightAnswer))
})

/** Null when the grammar fails: the code is readable without colours. */
async function highlight({ code, language }: HighlightRequest): Promise<readonly HighlightedLine[] | null> {
  try {
    highlighter ??= createHighlighterCore({
      themes: [theme],
      langs: [],
      engine: createJavaScriptRegexEngine({ forgiving: true }),
    })
    const ready = await highlighter
    await ready.loadLanguage(await loadGrammar(language))
    const lines = ready.codeToTokensBase(code, {
      lang: language,
      theme: 'variables',
      tokenizeMaxLineLength: 2000,
      // The first line of a language prepares its patterns. What a busy computer doesn't finish in time gets one colour.
      tokenizeTimeLimit: 10_000,
    })
    return lines.map((tokens) => tokens.map(({ content, color }) => [content, tokenName(color)] as const))
  } catch {
    return null
  }
}

/** "var(--code-token-keyword)" is the class "token-keyword". */
function tokenName(color: string | undefined): string {
  return /--code-(token-[a-z-]+)/.exec(color ?? '')?.[1] ?? ''
}
