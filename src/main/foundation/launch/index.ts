import fs from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { DeepLinkAction } from '@marnu/maker-shared/channels'
import { isSessionFile } from '@marnu/maker-shared/sessionFiles'
import { createLogger } from '../logger'
import { actionOfDeepLink, matchDeepLinkPrefix } from './deepLinks'
import { findAbsolutePathAfterFlag, hasFlag } from './flags'

/** Nobody opens more at once and means it. */
const MAX_ARGUMENTS = 16
const PLUGIN_FILE = '.marnu'

/** By which the entries of file managers say what their path is. */
const FLAGS = ['--open-folder', '--open-share-file'] as const

/** What a start wants to see: folders, files and links, as a terminal, a file manager or a browser names them. */
export async function readLaunch(
  args: readonly string[],
  workingDir: string,
  source: 'start' | 'second-start',
): Promise<readonly DeepLinkAction[]> {
  const log = createLogger('launch')
  const flagged = FLAGS.filter((flag) => hasFlag(args, flag)).flatMap((flag) => {
    const file = findAbsolutePathAfterFlag(args, flag)
    if (file === null) log.warn(`ignoring ${flag} without an absolute path`, { source })
    else log.info(`received ${flag.slice(2)}`, { source, path: file })
    return file === null ? [] : [actionOfPath(file)]
  })
  if (flagged.length) return Promise.all(flagged)

  const named = args.filter((arg) => arg && !arg.startsWith('-')).slice(0, MAX_ARGUMENTS)
  if (named.length) log.info('received something to open', { source, count: named.length })
  const actions = await Promise.all(named.map((arg) => actionOfArgument(arg, workingDir)))
  return actions.filter((action) => action !== null)
}

async function actionOfArgument(arg: string, workingDir: string): Promise<DeepLinkAction | null> {
  if (matchDeepLinkPrefix(arg)) return actionOfDeepLink(arg)
  if (!/^file:/i.test(arg)) return actionOfPath(path.resolve(workingDir, arg))
  try {
    return await actionOfPath(fileURLToPath(arg))
  } catch {
    return { type: 'refused', reason: 'link', name: arg.slice(0, 200) } // it lies on another computer
  }
}

async function actionOfPath(file: string): Promise<DeepLinkAction> {
  const refuse = (reason: 'missing' | 'file'): DeepLinkAction => ({ type: 'refused', reason, name: file })
  const stat = await fs.stat(file).catch(() => null) // whatever can't be looked at can't be opened
  if (!stat) return refuse('missing')
  if (stat.isDirectory()) return { type: 'new-session', workingDir: file }
  const extension = path.extname(file).toLowerCase()
  if (isSessionFile(file)) return { type: 'share-import', filePath: file }
  return extension === PLUGIN_FILE ? { type: 'plugin-install', filePath: file } : refuse('file')
}
