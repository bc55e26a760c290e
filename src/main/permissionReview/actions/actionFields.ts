import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { selectorOnlyMatchesSourceFiles } from '../shell/credentials/credentialPaths'

export const describeTool = (toolName: string, input: JsonRecord) => JSON.stringify({ toolName, input })

/** What a search shows, unless it only looks into source text. */
export function searchedText({ pattern, glob }: JsonRecord): { readonly pattern?: string } {
  const selector = textOf(glob)
  if (selector && !selector.startsWith('!') && selectorOnlyMatchesSourceFiles(selector)) return {}
  return { pattern: textOf(pattern) ?? '' }
}
