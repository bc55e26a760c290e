import fs from 'node:fs'
import { SourceMap } from 'node:module'
import path from 'node:path'

/** A call stack names places in the built code. The function that comes back names those in the sources instead. */
export function createSourcePlaces(builtFolder: string): (text: string) => string {
  const folder = builtFolder.replace(/[^\w/]/g, '\\$&')
  const builtPlace = new RegExp(`${folder}[\\\\/]([\\w-]+\\.js):(\\d+):(\\d+)`, 'g')
  const maps = new Map<string, SourceMap | undefined>()

  function mapOf(name: string): SourceMap | undefined {
    if (!maps.has(name)) maps.set(name, readMap(path.join(builtFolder, `${name}.map`)))
    return maps.get(name)
  }

  return (text) =>
    text.replace(builtPlace, (place: string, name: string, line: string, column: string) => {
      const source = mapOf(name)?.findEntry(Number(line) - 1, Number(column) - 1)
      if (!source || !('originalSource' in source)) return place
      const { originalSource, originalLine, originalColumn } = source
      return `${path.join(builtFolder, originalSource)}:${originalLine + 1}:${originalColumn + 1}`
    })
}

function readMap(file: string): SourceMap | undefined {
  try {
    return new SourceMap(JSON.parse(fs.readFileSync(file, 'utf8')))
  } catch {
    return undefined // an installed app comes without maps
  }
}
