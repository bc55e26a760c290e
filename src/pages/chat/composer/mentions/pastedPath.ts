import { pathWithin } from '../../../common/pathWithin'
import { hostBridge } from '../../../host'
import type { Mention } from '../editor/composerCommands'
import { toMention } from '../fileMatches'
import { readPath } from './readPath'

/** The mention that a pasted text can become, once the host has found the file. Nothing for any other text. */
export function findPastedPath(text: string, workingDir: string): Promise<Mention | undefined> | undefined {
  const path = readPath(text, workingDir)
  return path === undefined ? undefined : findMention(path, `${workingDir}/${path}`)
}

/** Names a folder; one elsewhere by its full path. */
export function mentionFolder(path: string, workingDir: string): Mention {
  const shown = pathWithin(path, workingDir) ?? (/^([a-z]:)?\\/i.test(path) ? path.replaceAll('\\', '/') : path)
  return toMention(`${shown.replace(/(?<!\/)\/+$/, '')}/`)
}

async function findMention(path: string, absolutePath: string): Promise<Mention | undefined> {
  // What can't be looked for stays the text that it is.
  const found = await hostBridge.fsBrowse.statPath({ path: absolutePath }).catch(() => undefined)
  if (found?.kind === 'dir') return toMention(`${path}/`)
  return found?.kind === 'file' ? toMention(path) : undefined
}
