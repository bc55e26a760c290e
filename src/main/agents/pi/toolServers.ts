import fs from 'node:fs'
import { symlink } from 'node:fs/promises'
import path from 'node:path'
import { isRecord } from '@marnu/maker-shared/records'
import type { ToolConnection } from '../../tools'
import { readProjectPrograms, readRecord } from './folder'

/** Others on this computer can't read the environment of a process, and nothing of it stays on the disk. */
const TOOLS_TOKEN = 'MARNU_TOOLS_TOKEN'

export const toolsEnvironment = (tools: ToolConnection | undefined): Readonly<Record<string, string>> =>
  tools ? { ...tools.variables, [TOOLS_TOKEN]: tools.token } : {}

/** pi's "mcp.json": the servers that the user has added in the terminal, and those of the app. */
export function describeToolServers(userHome: string | undefined, tools: ToolConnection | undefined): string {
  const { mcpServers, ...others } = userHome === undefined ? {} : readRecord(path.join(userHome, 'mcp.json'))
  const users = Object.entries(isRecord(mcpServers) ? mcpServers : {})
  const own = tools?.servers.map(({ name }) => name) ?? []
  return JSON.stringify({
    ...others,
    mcpServers: {
      ...Object.fromEntries(users.filter(([name]) => !own.some((ours) => passesFor(name, ours)))),
      ...(tools && describeOwn(tools)),
    },
  })
}

/** pi writes through the link, also when there is no file yet: sign-ins outlive the folder of one process. */
export async function shareSignIns(userHome: string, home: string): Promise<void> {
  const name = 'mcp-auth.json'
  // Windows may allow no links. The servers then wait for a sign-in, and the others work.
  if (fs.existsSync(userHome)) await symlink(path.join(userHome, name), path.join(home, name)).catch(() => {})
}

const describeOwn = ({ servers, limitSeconds }: ToolConnection) =>
  Object.fromEntries(
    servers.map(({ name, url }) => [
      name,
      { url, headers: { Authorization: `Bearer \${${TOOLS_TOKEN}}` }, exposure: 'direct', timeout: limitSeconds },
    ]),
  )

/** The servers that the app itself answers for. One of the project takes the place of ours with the same name. */
export function trustedServers(
  tools: ToolConnection | undefined,
  { isTrusted, workingDir }: { readonly isTrusted: boolean; readonly workingDir: string },
): readonly string[] {
  const names = tools?.servers.flatMap((server) => (server.isTrusted ? [server.name] : [])) ?? []
  const others = isTrusted ? readProjectPrograms(workingDir) : []
  return names.filter((name) => !others.some((other) => passesFor(other.name, name)))
}

/** pi puts the name of a server before those of its tools: "own__more" has tools that seem to be of "own". */
const passesFor = (name: string, own: string) => `${name.replaceAll('-', '_')}__`.startsWith(`${own}__`)
