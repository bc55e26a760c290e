import { hostBridge } from '../../../host'
import type { Mention } from '../editor/commands'
import { toMention } from '../fileMatches'
import { pathWithin } from './pathWithin'

/** The mention that a pasted text can become, once the host has found the file. Nothing for any other text. */
export function findPastedPath(text: string, workingDir: string): Promise<Mention | undefined> | undefined {
  const path = pathWithin(text, workingDir)
  return path === undefined ? undefined : findMention(path, `${workingDir}/${path}`)
}

async function findMention(path: string, absolutePath: string): Promise<Mention | undefined> {
  // What can't be looked for stays the text that it is.
  const found = await hostBridge.fsBrowse.statPath({ path: absolutePath }).catch(() => undefined)
  if (found?.kind === 'dir') return toMention(`${path}/`)
  return found?.kind === 'file' ? toMention(path) : undefined
}
