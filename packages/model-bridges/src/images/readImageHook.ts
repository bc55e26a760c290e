import { isObject, isText } from '../shared/json'
import type { BridgeLogger, JsonObject } from '../types'
import type { ImageResizer } from './resizer'

const IMAGE_FILE = /\.(png|jpe?g|gif|webp)$/i

/** A hook of Claude Code before a tool runs: lets its Read tool open a smaller copy of a large image. */
export function createReadImageHook(logger: BridgeLogger, resizer: ImageResizer) {
  return async (event: unknown): Promise<JsonObject> => {
    const { tool_name: tool, tool_input: input } = isObject(event) ? event : ({} as JsonObject)
    const file = tool === 'Read' && isObject(input) ? input.file_path : undefined
    if (!isObject(input) || !isText(file) || !IMAGE_FILE.test(file)) return { continue: true }
    try {
      const smaller = await resizer.process(file)
      if (smaller === file) return { continue: true }
      const updatedInput = { ...input, file_path: smaller }
      return { hookSpecificOutput: { hookEventName: 'PreToolUse', updatedInput } }
    } catch (error) {
      logger.warn('image read shrink threw, passthrough', { err: error })
      return { continue: true }
    }
  }
}
