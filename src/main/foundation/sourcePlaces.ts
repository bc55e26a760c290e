import fs from 'node:fs'
import { SourceMap } from 'node:module'
import path from 'node:path'

const BUILT_PLACE = /((?:\/|[A-Z]:\\)[^\s()]*?[\\/]dist[\\/]main[\\/][\w-]+\.js):(\d+):(\d+)/g
const maps = new Map<string, SourceMap | undefined>()

/** A call stack names places in the built code. This names those in the sources instead. */
export function toSourcePlaces(text: string): string {
  return text.replace(BUILT_PLACE, (place: string, file: string, line: string, column: string) => {
    const source = mapOf(file)?.findEntry(Number(line) - 1, Number(column) - 1)
    if (!source || !('originalSource' in source)) return place
    const { originalSource, originalLine, originalColumn } = source
    return `${path.join(path.dirname(file), originalSource)}:${originalLine + 1}:${originalColumn + 1}`
  })
}

function mapOf(file: string): SourceMap | undefined {
  if (!maps.has(file)) maps.set(file, readMap(file))
  return maps.get(file)
}

function readMap(file: string): SourceMap | undefined {
  try {
    return new SourceMap(JSON.parse(fs.readFileSync(`${file}.map`, 'utf8')))
  } catch {
    return undefined // an installed app comes without maps
  }
}
