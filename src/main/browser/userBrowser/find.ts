import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import type { Surroundings } from '../managed/logins/brands'
import type { AskSystem } from '../managed/logins/defaultBrowser'
import { listInstalledBrowsers, resolveSourceBrowserFromOs } from '../managed/logins/sourceBrowser'
import type { ChromeMcpTarget } from './chromeMcp'

/** A browser writes it where it keeps its profiles, as long as it lets other programs in. */
const DOOR = 'DevToolsActivePort'

/** The browser that the user has open: the one that opens their links, if several let agents in. */
export async function findUserBrowser(around: Surroundings, ask: AskSystem): Promise<ChromeMcpTarget> {
  const { source } = await resolveSourceBrowserFromOs(around, ask)
  if (!source) throw new Error('The user has no browser that lets agents in. Chrome, Edge, Brave and Chromium can.')
  const all = [source, ...(await listInstalledBrowsers(around))].map(({ userDataDir }) => userDataDir)
  const areOpen = await Promise.all(all.map((dir) => isReachable(path.join(dir, DOOR))))
  return { userDataDir: all.find((_, at) => areOpen[at]) ?? source.userDataDir }
}
