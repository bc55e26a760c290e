import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { streamFailure } from '@marnu/model-bridges/anthropicToResponses/errors'
import { failureOf, isSpoiltCall } from '@marnu/model-bridges/responsesToChat/failures'
import { isObject } from '@marnu/model-bridges/shared/json'
import { blockData, parseEvent } from '@marnu/model-bridges/sse/blocks'
import { errorInLine } from '@marnu/model-bridges/sse/strayErrors'
import type { JsonObject, SseBlockRewrite } from '@marnu/model-bridges/types'
import { errorEvent } from './protocols'

/** Puts errors that an agent would pass over, or take for final though they aren't, into the form of its protocol. */
export function createErrorRewrite(protocol: WireProtocol): SseBlockRewrite {
  const rewrite = (block: string) => {
    const data = blockData(block)
    const failed = failureOf(data === undefined ? strayError(block) : spoiltCall(data))
    if (!failed) return [block]
    const { code, message, failure } = failed
    const [type, words] = streamFailure({ error: { code, message } })
    return [errorEvent(protocol, { status: failure.status, type, code, message: words })]
  }
  return Object.assign(rewrite, { concerns: (blocks: Buffer) => blocks.includes('error') })
}

/** In a line of its own, or as bare JSON. */
const strayError = (block: string): JsonObject | undefined =>
  block
    .split(/[\r\n]+/)
    .map(errorInLine)
    .find(Boolean) ?? parseEvent(block)

const spoiltCall = (data: string): JsonObject | undefined => {
  const event = data.includes('tool_use_failed') ? parseEvent(data) : undefined
  return isObject(event) && isSpoiltCall(event.error) ? event : undefined
}
