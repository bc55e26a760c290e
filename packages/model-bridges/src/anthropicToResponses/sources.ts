import { isObject, isText, objectsOf } from '../shared/json'
import type { JsonObject } from '../types'

const SEARCH_ID = 'srvtoolu_1'

/** The pages that an answer rests on. Some services name them only beside the text, and the agent looks for a result. */
export class Sources {
  /** Titles by address. */
  readonly #pages = new Map<string, string>()
  #query = ''

  read({ content, action }: JsonObject): void {
    if (isObject(action) && isText(action.query)) this.#query = action.query
    for (const { url, title } of objectsOf(content).flatMap((part) => objectsOf(part.annotations))) {
      // Grok only counts them.
      if (isText(url)) this.#pages.set(url, isText(title) && !/^\d+$/.test(title) ? title : url)
    }
  }

  /** The search and its result as blocks of a Messages answer, each with what its deltas say. */
  blocks(): { readonly block: JsonObject; readonly delta?: JsonObject }[] {
    if (!this.#pages.size) return []
    const partial_json = JSON.stringify({ query: this.#query })
    const content = [...this.#pages].map(([url, title]) => ({
      type: 'web_search_result',
      url,
      title,
      encrypted_content: '',
      page_age: null,
    }))
    return [
      {
        block: { type: 'server_tool_use', id: SEARCH_ID, name: 'web_search', input: {} },
        delta: { type: 'input_json_delta', partial_json },
      },
      { block: { type: 'web_search_tool_result', tool_use_id: SEARCH_ID, content } },
    ]
  }
}
