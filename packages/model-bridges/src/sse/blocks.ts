import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { JsonObject, SseBlockRewrite } from '../types'

/** Feeds every block that one rewrite gives to the next. */
export function composeSseBlockRewrites(...given: readonly (SseBlockRewrite | undefined)[]): SseBlockRewrite {
  const rewrites = given.filter((rewrite) => rewrite !== undefined)
  let isDisposed = false
  const compose = (block: string) =>
    rewrites.reduce((blocks, rewrite) => blocks.flatMap((one) => rewrite(one)), [block])
  return Object.assign(compose, {
    concerns: (blocks: Buffer) => rewrites.some((rewrite) => rewrite.concerns?.(blocks) ?? true),
    dispose() {
      if (isDisposed) return
      isDisposed = true
      for (const rewrite of rewrites) {
        try {
          rewrite.dispose?.()
        } catch {
          // The others must release what they hold, and the answer is over.
        }
      }
    },
  })
}

/** Gives the event back, or another one in its place. `text` is the data as it came. */
export type EventRepair = (event: JsonObject, text: string) => JsonObject

const OBJECTS = ['"response"', '"item"', '"part"'] as const

/** Whether events may carry an item, a part or a response. Nearly all are pieces of text and need no look inside. */
export const hasObjects = (blocks: string | Buffer): boolean => OBJECTS.some((name) => blocks.includes(name))

/**
 * One parse for any number of repairs of the items, parts and responses that events carry. Blocks without any, and
 * unchanged ones, stay as they came.
 */
export function rewriteEvents(repairs: readonly EventRepair[], dispose?: () => void): SseBlockRewrite {
  const rewrite = (block: string) => {
    const text = hasObjects(block) ? blockData(block) : undefined
    const event = text === undefined ? undefined : parseEvent(text)
    if (!event || text === undefined) return [block]
    const repaired = repairs.reduce((changed, repair) => repair(changed, text), event)
    return [repaired === event ? block : withBlockData(block, JSON.stringify(repaired))]
  }
  return Object.assign(rewrite, { concerns: hasObjects }, dispose && { dispose })
}

export const parseEvent = parseJsonRecord as (text: string) => JsonObject | undefined

const DATA_LINE = /^data(?:: ?(.*))?$/gm

/** The data of a block: its "data" lines joined by line feeds. */
export function blockData(block: string): string | undefined {
  // Nearly every event has one data line, at the start or behind its name.
  const lines = [...block.matchAll(DATA_LINE)].map((match) => match[1] ?? '')
  return lines.length ? lines.join('\n') : undefined
}

/** Puts other data into a block and keeps everything else, its line ends included. */
export function withBlockData(block: string, data: string): string {
  let isFirst = true
  return block.replace(/^data(?::[^\r\n]*)?(\r\n|\r|\n|$)/gm, (_, end: string) => {
    const line = isFirst ? `data: ${data}${end}` : ''
    isFirst = false
    return line
  })
}
